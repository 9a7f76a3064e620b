export { BackupNoticeModal, NewFeatureGuideModal } from './guides.tsx'
export { RemoveBackupModal } from './remove-backup-modal.tsx'
export { BackupSniffingModal } from './sniffing-modal.tsx'
