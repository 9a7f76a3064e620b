import { Tooltip, type TooltipProps } from 'antd'
import { clsx } from 'clsx'
import './text-tooltip.css'

interface TextTooltipProps extends Omit<TooltipProps, 'classNames'> {
  readonly overlayClassName?: string
}

/** A name in full, for who rests on it. It shows inside the list: the nearest box with "data-tooltip-area". */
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
