/** Entries for uploads do nothing while it is off. */
export const uploadSwitch = {
  canUseUpload: true,
  trigger(flag: boolean): void {
    uploadSwitch.canUseUpload = flag
  },
}
