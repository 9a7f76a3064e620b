import { AppSource } from '#shared/enumeration.ts'
import type { Capability } from '../capability.ts'
import { createBt, createUrl } from './create-tasks.ts'
import { reportDownloaders, reportLinkPrograms, reportSetup, reportTorrentProgram } from './link-reports.ts'
import { followActivation, followClipboard, ignoreLink } from './link-watcher.ts'
import { openResource } from './open-resource.ts'
import { probeSafeLink, type SafeLink } from './safe-link.ts'

/** Saves links and torrents into the drive. Each opens in a small window, whose page is `../../parse-resource/`. */
export const saving: Capability = {
  frame: { addActions: { createBt, createUrl } },
  previewers: {
    torrent: { open: ({ record }) => openResource({ fid: record.fid, source: AppSource.INSIDE_BT }) },
  },
  messages: {
    'system:activate': followActivation,
    'clipboard:textChange': followClipboard,
    'private:preference-log': reportLinkPrograms,
    'private:softwareInstall-log': reportDownloaders,
    'private:torrent-log': reportTorrentProgram,
  },
  commands: {
    resource_patch: ({ data }) => probeSafeLink(data as SafeLink),
    link_copied: ({ url }) => ignoreLink(url),
  },
  start: reportSetup,
}
