import { Pagination } from 'antd'
import type { PageMetadata } from '../../../../api/files.ts'
import { SHARE_PAGE_SIZE } from '../share-calls.ts'

interface PaginationFooterProps {
  readonly metadata: PageMetadata
  readonly onChange: (page: number) => void
}

export function PaginationFooter({ metadata, onChange }: PaginationFooterProps) {
  const { _total = 0, _page = 1, _size = SHARE_PAGE_SIZE } = metadata
  return (
    <footer className="share-pagination">
      <span className="share-pagination-total">共 {_total} 项</span>
      <Pagination
        total={_total}
        current={_page}
        pageSize={_size}
        showQuickJumper
        showSizeChanger={false}
        hideOnSinglePage
        onChange={onChange}
      />
    </footer>
  )
}
