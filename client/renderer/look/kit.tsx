import { StyleProvider } from '@ant-design/cssinjs'
import { App, ConfigProvider, type ConfigProviderProps } from 'antd'
import chinese from 'antd/locale/zh_CN'
import { type ReactNode, useLayoutEffect } from 'react'
import { bindToast } from '../foundation/toast.ts'
import './base.ts'
import './kit.css'
import { PALETTE } from './values.ts'

const FONT = '"PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", "Noto Sans SC", system-ui, sans-serif'
const INK = '#1f2026'
const FAINT_FILL = 'rgb(6 10 38 / 4%)'
const FAINT_OUTLINE = 'rgb(31 32 38 / 8%)'

// The look of the controls. Ant Design's settings don't cover everything, so kit.css styles the classes below.
const look = {
  theme: {
    token: {
      motion: !matchMedia('(prefers-reduced-motion: reduce)').matches,
      fontFamily: FONT,
      colorPrimary: PALETTE.primaryText,
      colorLink: PALETTE.accentBlue,
      colorInfo: PALETTE.accentBlue,
      colorError: PALETTE.alertRed,
      colorText: PALETTE.primaryText,
      colorTextHeading: PALETTE.primaryText,
      colorTextPlaceholder: PALETTE.weakText,
      colorTextDisabled: PALETTE.weakText,
      colorBorder: PALETTE.divider,
      colorSplit: PALETTE.divider,
      controlOutline: FAINT_OUTLINE,
      borderRadius: 8,
      borderRadiusSM: 8,
      borderRadiusLG: 8,
    },
    components: {
      Button: {
        defaultShadow: 'none',
        primaryShadow: 'none',
        dangerShadow: 'none',
        defaultHoverColor: PALETTE.primaryText,
        defaultHoverBorderColor: PALETTE.weakText,
        defaultActiveColor: PALETTE.primaryText,
        defaultActiveBorderColor: PALETTE.tertiaryText,
        colorPrimaryHover: PALETTE.primaryText,
        colorPrimaryActive: '#000000',
      },
      // With the round corners of buttons, a check box would look like a radio button. With their border colour, it
      // would hardly be visible.
      Checkbox: { borderRadiusSM: 4, colorBorder: PALETTE.weakText },
      Modal: {
        borderRadiusLG: 12,
        titleFontSize: 18,
        titleLineHeight: 28 / 18,
        fontWeightStrong: 500,
        colorIcon: '#cccccc',
      },
      Select: {
        fontSize: 12,
        borderRadius: 6,
        borderRadiusLG: 8,
        borderRadiusSM: 4,
        selectorBg: 'rgb(255 255 255 / 50%)',
        colorBorder: 'rgb(6 10 38 / 10%)',
        hoverBorderColor: FAINT_FILL,
        activeBorderColor: INK,
        activeOutlineColor: FAINT_OUTLINE,
        optionHeight: 28,
        optionFontSize: 12,
        optionLineHeight: '22px',
        optionPadding: '3px 8px',
        optionActiveBg: FAINT_FILL,
        optionSelectedBg: FAINT_FILL,
        // The colour of the selected option while the pointer is over it.
        controlItemBgActiveHover: FAINT_FILL,
        optionSelectedColor: INK,
        optionSelectedFontWeight: 400,
      },
      Switch: {
        colorTextQuaternary: PALETTE.divider,
        colorTextTertiary: PALETTE.divider,
        colorPrimaryHover: PALETTE.primaryText,
      },
      Tooltip: { fontSize: 10 },
    },
  },
  // Without this setting, "取消" is shown as "取 消".
  button: { autoInsertSpace: false },
  wave: { disabled: true },
  modal: {
    classNames: {
      wrapper: 'kit-dialog-wrapper',
      container: 'kit-dialog',
      header: 'kit-dialog-header',
      body: 'kit-dialog-body',
      footer: 'kit-dialog-footer',
      close: 'kit-dialog-close',
    },
  },
  message: { classNames: { root: 'kit-toast', icon: 'kit-toast-icon' } },
  select: {
    classNames: {
      root: 'kit-select',
      suffix: 'kit-select-arrow',
      popup: { root: 'kit-select-list', listItem: 'kit-select-option' },
    },
  },
  tooltip: { classNames: { root: 'kit-tooltip', container: 'kit-tooltip-box' } },
} satisfies ConfigProviderProps

/** The outermost component of every page: gives the controls their look and shows the toasts. */
export function KitProvider({ children }: { children: ReactNode }) {
  return (
    // Ant Design's styles are in a layer of their own. So the client's style sheets override them, even with short
    // selectors.
    <StyleProvider layer>
      <ConfigProvider locale={chinese} renderEmpty={() => null} {...look}>
        {/* Each toast replaces the previous one, since several toasts would cover the list's buttons. */}
        <App component={false} message={{ top: 30, maxCount: 1 }}>
          <ToastHost />
          {children}
        </App>
      </ConfigProvider>
    </StyleProvider>
  )
}

/**
 * Shows the page's toasts. They have no `key`: if a toast gets the key of another one that is still on the screen, Ant
 * Design can close both at once.
 */
function ToastHost() {
  const { message } = App.useApp()
  useLayoutEffect(() => {
    return bindToast({
      success: (text, look) =>
        void message.success({
          content: <span className={look?.className}>{text}</span>,
          ...(look?.picture && { icon: <img src={look.picture} width={30} height={30} alt="" /> }),
        }),
      info: (text, seconds) => void message.info(text, seconds),
      warning: text => void message.warning(text),
      error: text => void message.error(text),
      loading: text => message.loading(text, 0),
    })
  }, [message])
  return null
}
