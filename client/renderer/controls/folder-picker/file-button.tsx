import { Button, type ButtonProps } from 'antd'
import { clsx } from 'clsx'
import './file-button.css'

interface FileButtonProps extends Omit<ButtonProps, 'icon'> {
  /** The address of a picture. */
  readonly icon?: string
}

/** The button of dialogs that pick folders. */
export function FileButton({ icon, className, ...options }: FileButtonProps) {
  return (
    <Button
      className={clsx('btn-file', options.type === 'primary' && 'btn-file-primary', className)}
      icon={icon && <img className="btn-icon" src={icon} alt="" />}
      {...options}
    />
  )
}
