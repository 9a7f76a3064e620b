export interface UploadPosition {
  /** A drive folder as its path; the last entry is the target. */
  where: readonly { name: string; fid: string }[]
  /** Upload there without asking. */
  enable: boolean
  /** In whose drive it lies; older records don't tell. */
  uid?: string
}

/** Settings that hold for every account on this machine. */
export interface UserPreference {
  /** `enable`: download there without asking. */
  downloadPosition: { where: string; enable: boolean }
  uploadPosition: UploadPosition
  /**
   * Stored as one: a switch that is added here is off for everybody who has the client already. One that shall be on for
   * them, too, stands beside this group.
   */
  permissionSwitch: {
    notificationEnable?: boolean
    floatingWinEnable?: boolean
    autoLaunchEnable?: boolean
    setToMyComputerEnable?: boolean
  }
  clipboardForDownloadEnable: boolean
  registerUriSchemeSwitch: { http: boolean; magnet: boolean; ftp: boolean; thunder: boolean }
  initedAutoLaunchEnable: boolean
  initedSetToMyComputerEnable: boolean
  debugMode: boolean
  highLoadCriteria?: { cpuThreshold: number; memoryThreshold: number; batteryThreshold: number }
}

export const defaultSettingGlobal: Readonly<UserPreference> = {
  downloadPosition: { where: '', enable: false },
  uploadPosition: { where: [], enable: false },
  permissionSwitch: {
    notificationEnable: true,
    floatingWinEnable: true,
    autoLaunchEnable: true,
    setToMyComputerEnable: true,
  },
  clipboardForDownloadEnable: true,
  registerUriSchemeSwitch: { http: true, magnet: true, ftp: false, thunder: false },
  initedAutoLaunchEnable: false,
  initedSetToMyComputerEnable: false,
  debugMode: false,
}

/** A folder in somebody else's drive is none of this user's business. */
export function uploadPositionOf({ uploadPosition }: Pick<UserPreference, 'uploadPosition'>, uid: string) {
  const { uid: owner } = uploadPosition
  return owner && owner !== uid ? defaultSettingGlobal.uploadPosition : uploadPosition
}
