/** Settings that hold for every account on this machine. */
export interface UserPreference {
  /** `enable`: download there without asking. */
  downloadPosition: { where: string; enable: boolean }
  /** A drive folder as its path; the last entry is the target. */
  uploadPosition: { where: readonly { name: string; fid: string }[]; enable: boolean }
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
