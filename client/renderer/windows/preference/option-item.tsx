import type { ReactNode } from 'react'

interface OptionItemProps {
  readonly label: ReactNode
  readonly checked: boolean
  readonly onClick: () => void
}

export function OptionItem({ label, checked, onClick }: OptionItemProps) {
  return (
    <label className="option-item">
      <input type="checkbox" checked={checked} onChange={onClick} />
      {label}
    </label>
  )
}
