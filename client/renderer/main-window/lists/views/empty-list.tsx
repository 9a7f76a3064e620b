import type { ReactNode } from 'react'

interface EmptyListProps {
  readonly picture: string
  readonly text: ReactNode
}

export function EmptyList({ picture, text }: EmptyListProps) {
  return (
    <>
      <img src={picture} alt="" />
      <div className="table-empty-txt">{text}</div>
    </>
  )
}
