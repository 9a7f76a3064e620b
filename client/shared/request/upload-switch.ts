/** While this switch is off, buttons and menus for uploads do nothing. */
export const uploadSwitch = {
  canUseUpload: true,
  trigger(flag: boolean): void {
    uploadSwitch.canUseUpload = flag
  },
}
