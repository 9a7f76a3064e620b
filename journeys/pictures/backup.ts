import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import type { BackupFolder } from '#shared/backup/commands.ts'
import { ETaskNodeType, ETaskStatus, ETaskType } from '#shared/enumeration.ts'
import type {} from '../../client/renderer/windows/main-window/backup/preference-model.ts'
import type {} from '../../client/renderer/windows/main-window/backup/task-model.ts'
import { startSignedIn } from '../support/main-window.ts'
import { picturesOf } from '../support/save-picture.ts'
import { until } from '../support/until.ts'

const NOON = new Date(2026, 4, 12, 12).getTime()
const { READY, RUNNING, PAUSE, FINISH, ERROR } = ETaskStatus

let made = 0
function folder(name: string, status: ETaskStatus, more: Partial<BackupFolder> = {}): BackupFolder {
  made++
  return {
    id: `folder-${made}`,
    pid: '',
    name,
    fid: 'f',
    path: `/home/mo/${name}`,
    size: 0,
    progress: 42,
    doneSize: 0,
    status,
    nodeType: ETaskNodeType.DIR,
    taskType: ETaskType.BACKUP,
    raw: false,
    flashFinish: false,
    finishTime: NOON,
    createTime: NOON - made,
    updateTime: NOON,
    costTime: 0,
    logParams: {},
    failTimes: 0,
    instSpeed: 0,
    avgSpeed: 0,
    randSpeed: 0,
    finishNum: 318,
    totalNum: 1204,
    backupType: 'specify',
    backupMode: 'EAGERLY_UPDATE',
    waitingNum: 12,
    counts: { all: 1204, finish: 318, loading: 886, error: 0 },
    ...more,
  }
}

const failed = (tips: string) => ({
  errorInfo: { name: '', code: '', status: 0, level: 1 as const, message: '', tips, where: '' },
})

/**
 * Creates a folder for the desktop, one for documents and one of a chat program, with the names that a Chinese system
 * gives them.
 */
async function plantFolders(): Promise<string> {
  const home = await mkdtemp(join(tmpdir(), 'home-'))
  const chat = '文档/WeChat Files/wxid_ann/FileStorage/File/2026-05'
  const files = [`${chat}/行程单.pdf`, `${chat}/合影.zip`, `${chat}/会议纪要.docx`]
  files.push('桌面/便签.txt', '桌面/项目/方案.pptx', '桌面/项目/素材/封面.psd', '桌面/预算.xlsx')
  for (const file of files) {
    await mkdir(dirname(join(home, file)), { recursive: true })
    await writeFile(join(home, file), file.repeat(300))
  }
  const lines = [`XDG_DESKTOP_DIR="${home}/桌面"`, `XDG_DOCUMENTS_DIR="${home}/文档"`]
  await writeFile(join(home, 'user-dirs.dirs'), lines.join('\n'))
  process.env['XDG_CONFIG_HOME'] = home
  return home
}

/** The backup page with folders in every state, an opened folder, and the dialogs of the page. */
export async function pictures({ folder: target }: { folder: string }): Promise<void> {
  const home = await plantFolders()
  await using _home = { [Symbol.asyncDispose]: () => rm(home, { recursive: true, force: true }) }
  await using running = await startSignedIn()
  const { main } = running
  const save = picturesOf(main, target)
  await until('the backups', () => main.evaluate(() => store.getState().backupTask.restored))
  await main.evaluate(() => location.assign('#/backup'))
  await main.waitForSelector('.backup-btn-wrap')
  await save('backup-nothing')

  const openGuide = (name: string) =>
    main.evaluate(
      name => store.dispatch.modal.openModalImmediately({ name, modalProps: { openText: '立即开启备份' } }),
      name,
    )
  await openGuide('new_feature_guide')
  await main.waitForSelector('.new-feature-guide-img')
  await save('backup-guide')
  await main.keyboard.press('Escape')
  await openGuide('notice_backup')
  await main.waitForSelector('.notice-backup-content')
  await save('backup-notice')
  await main.keyboard.press('Escape')
  await main.waitForSelector('.notice-backup-content', { hidden: true })

  await main.evaluate(() => location.assign('#/list/all'))
  await main.hover('.add-backup-btn')
  await main.waitForSelector('.ant-popover')
  await save('backup-add-menu')
  await main.evaluate(() => location.assign('#/backup'))

  await openGuide('backup_sniffing')
  await main.waitForSelector('.sniffing-tabs')
  for (const [at, name] of ['chat', 'qq', 'desktop'].entries()) {
    await main.click(`.sniffing-tabs button:nth-child(${at + 1})`)
    await main.waitForSelector('.modal-backup-sniffing :is(.list-item, .empty-content)')
    await save(`backup-sniffing-${name}`)
  }
  await main.locator('.modal-backup-sniffing input[aria-label="便签.txt"]').click()
  await main.locator('.modal-backup-sniffing .toolbar-button').click()
  await main.locator('.backup-sniffing-success .close-btn').click()
  await until('the backup', () =>
    main.evaluate(() => store.getState().backupTask.tasks.some(({ status }) => status === 6)),
  )
  const info = { operation_info: { text: '备份桌面，送10GB空间', textColor: '#c07000' } }
  await main.evaluate(
    backup_sniffing_operation => {
      store.dispatch.user.updateUserInfo({ abResUserMapData: { backup_sniffing_operation } })
    },
    [{ items: [info] }],
  )
  await openGuide('backup_sniffing')
  await main.locator('.sniffing-tabs ::-p-text(桌面文件)').click()
  await main.waitForSelector('.modal-backup-sniffing .wait-tooltips')
  await save('backup-sniffing-partial')
  await main.evaluate(() =>
    store.dispatch.backupPreference.setSettingByType({ type: 'desktop', setting: { clientFilters: [] } }),
  )
  await main.waitForSelector('.modal-backup-sniffing .list-item .icon-status')
  await save('backup-sniffing-safe')
  await main.evaluate(async () => {
    store.dispatch.user.updateUserInfo({ abResUserMapData: undefined })
    await store.dispatch.backupTask.removeSpecialDirTask({ backupType: 'desktop' })
  })
  await main.keyboard.press('Escape')
  await main.waitForSelector('.modal-backup-sniffing', { hidden: true })

  const folders = [
    folder('工作资料', RUNNING),
    folder('来自：电脑桌面', READY, { backupType: 'desktop' }),
    folder('来自：电脑微信', PAUSE, { backupType: 'weixin', backupMode: 'DAILY_UPDATE' }),
    folder('来自：电脑文档', FINISH, { backupType: 'documents', backupMode: 'LOW_ENERGY_UPDATE' }),
    folder('来自：电脑下载', ERROR, { backupType: 'downloads', ...failed('备份失败，空间不足') }),
    folder('2026年第一季度经营分析报告（终稿）-给董事会审阅-含附件-请勿外传-最后一次修改', ERROR, {
      ...failed('任务异常'),
      counts: { all: 9, finish: 7, loading: 0, error: 2 },
    }),
    folder('Office文档', FINISH, { backupType: 'office' }),
  ]
  await main.evaluate(tasks => {
    store.dispatch.backupTask.updateData({ tasks })
    store.dispatch.backupPreference.updateInfo({ desktopBackup: { enable: true } })
  }, folders)
  await main.waitForSelector('.backup-item:nth-child(7)')
  await save('backup-folders')
  await main.hover('.backup-item:nth-child(6) .task-status')
  await save('backup-failed-hovered')
  await main.click('.backup-item:nth-child(3) .backup-trash')
  await main.waitForSelector('.remove-backup-modal')
  await save('backup-remove')
  await main.keyboard.press('Escape')
  await main.evaluate(
    data => {
      store.dispatch.modal.openModalImmediately({ name: 'backup_sniffing_success', modalProps: { data } })
    },
    { openType: 'specify', name: folders[5]!.name, id: '' },
  )
  await main.waitForSelector('.backup-sniffing-success .path-name')
  await save('backup-started')
  await main.keyboard.press('Escape')
  await main.evaluate(() => store.dispatch.backupTask.updateData({ tasks: [] }))

  const root = join(home, '旅行照片')
  await mkdir(join(root, 'trip'), { recursive: true })
  for (const name of ['湖边日落.txt', '说明.pdf', 'trip/旅行预算.xlsx', 'trip/会议纪要.docx']) {
    await writeFile(join(root, name), name)
  }
  await main.evaluate(dirPath => store.dispatch.backupTask.create({ dirPath }), root)
  await until('the backup', () =>
    main.evaluate(() => store.getState().backupTask.tasks.some(({ status }) => status === 6)),
  )
  await main.click('.backup-item .task-open')
  await main.waitForSelector('.task-list-container .backup-item')
  await save('backup-files')
  await main.click('.simple-menu-item:nth-child(4)')
  await main.waitForSelector('.backup-list-tips')
  await save('backup-no-failed-files')
  await running.cloud.steer.post('/accounts/1001', { total_capacity: 1 })
  await main.evaluate(() => store.dispatch.user.fetchMemberInfo())
  await main.locator('.cashier-close').click()
  for (const name of ['新的照片.jpg', '新的笔记.txt']) await writeFile(join(root, name), name)
  await main.waitForSelector('.task-list-container .backup-item:nth-child(2)')
  await save('backup-used-up')

  await main.locator('.backup-setting').click()
  const settings = await running.client.page('modal-preference.html')
  const saveSettings = picturesOf(settings, target)
  await settings.waitForSelector('.backup-group')
  await saveSettings('backup-settings')
  await settings.locator('.backup-group-title').click()
  await settings.locator('.timing-card:last-child').click()
  await settings.waitForSelector('.timing-box')
  await saveSettings('backup-settings-open')
  await settings.locator('.timing-row select').click()
  await saveSettings('backup-settings-times')
  await settings.keyboard.press('Escape')
  await main.evaluate(() =>
    store.dispatch.backupPreference.setBackupEnable({ type: 'desktop', enable: true }),
  )
  await settings.locator('.backup-switch[aria-checked=true]').click()
  await settings.waitForSelector('.backup-remove')
  await saveSettings('backup-settings-remove')
}
