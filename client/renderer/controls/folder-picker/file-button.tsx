import { Button, type ButtonProps } from 'antd'
import { clsx } from 'clsx'
import './file-button.css'

/** A button in the style of the dialogs in which the user picks a folder. */
export function FileButton({ className, ...options }: ButtonProps) {
  return (
    <Button
      className={clsx('btn-file', options.type === 'primary' && 'btn-file-primary', className)}
      {...options}
    />
  )
}
