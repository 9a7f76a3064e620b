import { CLOSE_PICTURE } from '../../../../icons/pictures.ts'

export function DialogCross() {
  return <img className="card-dialog-cross" src={CLOSE_PICTURE} alt="关闭" />
}

interface DialogHeadProps {
  readonly picture: string
  readonly text: string
}

/** The heading of a narrow dialog, on a pale band. */
export function DialogHead({ picture, text }: DialogHeadProps) {
  return (
    <div className="card-dialog-head">
      <img src={picture} alt="" />
      {text}
    </div>
  )
}
