import { clsx } from 'clsx'
import './switch.css'

interface SwitchProps {
  readonly checked: boolean
  readonly disabled?: boolean
  readonly label?: string
  readonly onChange: (checked: boolean) => void
}

export function Switch({ checked, disabled = false, label, onChange }: SwitchProps) {
  return (
    <button
      type="button"
      role="switch"
      aria-checked={checked}
      aria-label={label}
      disabled={disabled}
      className={clsx(
        'pelm-rc-switch',
        checked && 'pelm-rc-switch-checked',
        disabled && 'pelm-rc-switch-disabled',
      )}
      onClick={() => onChange(!checked)}
    />
  )
}
