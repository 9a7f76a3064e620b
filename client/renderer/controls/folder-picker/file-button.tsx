import { Button, type ButtonProps } from 'antd'
import { clsx } from 'clsx'
import './file-button.css'

/** The button of dialogs that pick folders. */
export function FileButton({ className, ...options }: ButtonProps) {
  return (
    <Button
      className={clsx('btn-file', options.type === 'primary' && 'btn-file-primary', className)}
      {...options}
    />
  )
}
