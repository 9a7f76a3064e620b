import type { MemberTierKey } from '#shared/navigation/members.ts'

/** The colours by their role. In stylesheets "primaryText" is `var(--primary-text)`. */
export const PALETTE = {
  /**
   * The colour of titles and main text. It also fills primary buttons, checked switches and boxes, and the bar under an
   * active tab.
   */
  primaryText: '#12161a',
  /** The colour of menu items and of the text in dialogs. */
  strongSecondaryText: '#364047',
  /** The colour of labels, counts and captions. */
  secondaryText: '#525e66',
  /** The colour of details such as dates, sizes and paths. */
  tertiaryText: '#859199',
  /** The colour of disabled items, hints and inactive tabs. */
  weakText: '#aab5bb',
  /** The colour of borders and separators, and of a switch that is off. */
  divider: '#e0e5e8',
  /** The background of hovered rows, selected rows, segmented controls and input fields. */
  hoverFill: '#f5f6f7',
  /** The background of menus, dialogs and cards, and the colour of text on dark backgrounds. */
  surface: '#ffffff',
  /** The colour of links, search matches and progress bars. */
  accentBlue: '#2696ff',
  /** The colour of errors, badges and actions that delete something. */
  alertRed: '#f7534f',
  /** The colour of texts about the super membership. */
  svipGold: '#ce9e70',
  /** The colour of texts and backgrounds for the highest membership level, and for members with fast transfers. */
  zvipViolet: '#4e499c',
  /** The colour of text on a gold background, and of the dark end of gold gradients. */
  svipBrown: '#693f16',
  /** The colour of light gold backgrounds, and of text on a violet background. */
  svipCream: '#fee0af',
} as const

/**
 * The stacking order in a page: an element with a higher number covers the others. In stylesheets, "offline" is
 * `var(--level-offline)`. Controls use numbers up to 11 for their own parts.
 */
export const LEVELS = {
  /**
   * The stacking order of the award dialog, and of the bar that appears if a feature is blocked for the user's account.
   */
  messageBar: 1001,
  /** The stacking order of the error message that covers a window which was opened without a network connection. */
  offline: 1000,
  /** The stacking order of the progress display while an archive is opened or unpacked. */
  unzip: 999,
  imageViewer: 101,
  /** The stacking order of boxes that cover a part of a screen, such as tooltips and loading signs. */
  guide: 9,
} as const

/**
 * Classes by the member's tier, for boxes whose look depends on it. With "vip" and "mvip", boxes keep their usual look.
 */
export const TIER_CLASSES: Readonly<Record<MemberTierKey, string>> = {
  zvip: 'zvip',
  svip: 'svip',
  fastvip: 'fastvip',
  vip: 'vip',
  mvip: 'mvip',
  normal: '',
}

/**
 * Makes the colours and stacking orders in this file available to the page's style sheets, as variables such as
 * `--primary-text` and `--level-offline`.
 */
export function setStyleValues({ style }: HTMLElement): void {
  const dashed = (name: string) => name.replace(/[A-Z]/g, capital => `-${capital.toLowerCase()}`)
  for (const [name, color] of Object.entries(PALETTE)) style.setProperty(`--${dashed(name)}`, color)
  for (const [name, level] of Object.entries(LEVELS)) {
    style.setProperty(`--level-${dashed(name)}`, String(level))
  }
}
