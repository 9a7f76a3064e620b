import { Tooltip, type TooltipProps } from 'antd'
import { clsx } from 'clsx'
import './text-tooltip.css'

interface TextTooltipProps extends Omit<TooltipProps, 'classNames'> {
  readonly overlayClassName?: string
}

/**
 * Shows a name in full when the pointer rests on it. The tooltip stays inside the list, or another element with
 * "data-tooltip-area".
 */
export function TextTooltip({ overlayClassName, ...options }: TextTooltipProps) {
  return (
    <Tooltip
      placement="bottomLeft"
      align={{ offset: [0, -14] }}
      arrow={false}
      mouseEnterDelay={1.5}
      getPopupContainer={node => node.closest<HTMLElement>('[data-tooltip-area]') ?? document.body}
      {...options}
      classNames={{
        root: clsx('text-tooltip-container', overlayClassName),
        container: 'text-tooltip-text',
      }}
    />
  )
}
