import { createNewFolder } from '../file-actions.ts'
import newFolder from '../pictures/new-folder.svg'
import './main-operations.css'

/** What can be added to the open folder. */
export function MainOperations() {
  return (
    <div className="main-operation-container">
      <button
        type="button"
        tabIndex={-1}
        className="new-folder-btn"
        onClick={() => createNewFolder({ source: 'upload_click' })}
      >
        <img src={newFolder} width={16} height={16} alt="" />
        <span className="text">新建文件夹</span>
      </button>
    </div>
  )
}
