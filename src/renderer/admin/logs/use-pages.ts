import { useRef, useState } from 'react'
import { showError, useLoad } from '../context.ts'

export interface Page<Row> {
  rows: readonly Row[]
  /** What asks for the next page; null after the last. */
  cursor: string | null
}

/**
 * A long log, read page by page. `key` names what is asked for: another one starts again. The first page is read again
 * after each change of the console, so rows that meanwhile moved to a later page are shown once.
 */
export function usePages<Row>(
  key: string,
  read: (cursor: string | null) => Promise<Page<Row>>,
  idOf: (row: Row) => string,
) {
  const first = useLoad(async () => ({ key, ...(await read(null)) }), [key])
  const [later, setLater] = useState<Page<Row> & { key: string }>()
  const [busy, setBusy] = useState(false)
  const loading = useRef(false)
  const current = first.data?.key === key ? first.data : undefined
  const more = later?.key === key ? later : undefined
  const cursor = current ? (more ?? current).cursor : null

  const known = new Set(current?.rows.map(idOf))
  const rows = [...(first.data?.rows ?? []), ...(more?.rows.filter((row) => !known.has(idOf(row))) ?? [])]

  const loadMore = async () => {
    if (cursor === null || loading.current) return
    loading.current = true
    setBusy(true)
    try {
      const page = await read(cursor)
      setLater((last) => ({
        key,
        rows: [...(last?.key === key ? last.rows : []), ...page.rows],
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
