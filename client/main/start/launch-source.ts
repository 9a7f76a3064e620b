import { parseArgv } from './parse-argv.ts'

/** What brought the user here, as analytics and the login page ask for it. */
export class LaunchSource {
  source: 'pc_bt' | 'default'

  constructor(argv: readonly string[]) {
    this.source = parseArgv(argv).options['action'] === 'downloadBT' ? 'pc_bt' : 'default'
  }

  resetSource(): void {
    this.source = 'default'
  }
}
