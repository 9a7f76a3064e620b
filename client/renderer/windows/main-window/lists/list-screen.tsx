import type { ReactNode } from 'react'
import { useLocation } from 'react-router'
import { EListType } from '#shared/navigation/lists.ts'
import { listTypeFromPath } from '../../../store/lists/list-route.ts'
import { uploadPathsInto } from '../uploads/drop-into-folder.ts'
import { DropSection } from '../uploads/drop-section.tsx'
import { ListBar } from './bar/list-bar.tsx'
import { ListBreadcrumb } from './bar/list-breadcrumb.tsx'
import { hasMainOperations, MainOperations } from './bar/main-operations.tsx'
import { SearchTitle } from './bar/search-title.tsx'
import type { ListDescription } from './list-description.ts'
import { allFiles, listDescriptions } from './list-descriptions.tsx'
import { useFileList } from './use-file-list.ts'
import { FileListView } from './views/file-list-view.tsx'

/** Shows a list of files. The address says which one: "/list/video", for example, is the list of all videos. */
export function ListScreen() {
  const { pathname } = useLocation()
  return <ListOf description={listDescriptions[listTypeFromPath(pathname)] ?? allFiles} />
}

function ListOf({ description }: { readonly description: ListDescription }) {
  const list = useFileList(description)
  const isDrive = description === allFiles
  return (
    <DropSection
      className="section-main list-section"
      hasMask={!isDrive}
      onPaths={isDrive ? paths => uploadPathsInto(list.control.place, paths) : undefined}
    >
      <ListBar list={list} title={titleOf(description.listType)} />
      {isDrive && (
        <div className="tableall-breadcrumb-wrap">
          <ListBreadcrumb className="table-all-breadcrumb" canDrop />
        </div>
      )}
      <FileListView list={list} />
    </DropSection>
  )
}

function titleOf(listType: string): ReactNode {
  if (hasMainOperations(listType)) return <MainOperations />
  return listType === EListType.SEARCH ? <SearchTitle /> : undefined
}
