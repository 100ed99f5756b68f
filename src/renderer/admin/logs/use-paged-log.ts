import { useRef, useState } from 'react'
import { showError, useAdminData } from '../admin-state.ts'

export interface Page<Row> {
  rows: readonly Row[]
  /** Position at which the next page starts. Null after the last page. */
  cursor: string | null
}

/**
 * Loads a long log page by page. `queryKey` describes the filters. When it changes, loading starts again at the first
 * page. The first page is also loaded again after every change in the console. Rows that have moved to a later page
 * since then are shown only once.
 */
export function usePagedLog<Row>(
  queryKey: string,
  loadPage: (cursor: string | null) => Promise<Page<Row>>,
  idOf: (row: Row) => string,
) {
  const first = useAdminData(async () => ({ key: queryKey, ...(await loadPage(null)) }), [queryKey])
  const [later, setLater] = useState<Page<Row> & { key: string }>()
  const [busy, setBusy] = useState(false)
  const loading = useRef(false)
  const current = first.data?.key === queryKey ? first.data : undefined
  const more = later?.key === queryKey ? later : undefined
  const cursor = current ? (more ?? current).cursor : null

  const known = new Set(current?.rows.map(idOf))
  const rows = [...(first.data?.rows ?? []), ...(more?.rows.filter((row) => !known.has(idOf(row))) ?? [])]

  const loadMore = async () => {
    if (cursor === null || loading.current) return
    loading.current = true
    setBusy(true)
    try {
      const page = await loadPage(cursor)
      setLater((last) => ({
        key: queryKey,
        rows: [...(last?.key === queryKey ? last.rows : []), ...page.rows],
        cursor: page.cursor,
      }))
    } catch (reason) {
      showError(reason)
    } finally {
      loading.current = false
      setBusy(false)
    }
  }
  return {
    rows,
    loaded: first.data !== undefined,
    hasMore: cursor !== null,
    busy,
    loadMore,
  }
}
