import { useEffect, useMemo, useRef, useState } from 'react'
import type { MergeDirection } from '../../../../../shared/merge/index.ts'
import { errorMessageForUsers, type MergePreview, type Picks } from '../../../../../shared/store/index.ts'
import { useEditor } from '../../../controller/hooks.ts'
import type { Branching } from '../state.ts'
import { MergeDocuments } from './sides.ts'

/**
 * Loads a preview of a merge, and keeps the side that the user picks for each conflict. Reloading the preview doesn't
 * reset the picks.
 */
export function useMergePreview(branching: Branching, branchFileKey: string, direction: MergeDirection) {
  const ed = useEditor()
  const { branches } = branching
  const [preview, setPreview] = useState<MergePreview | null>(null)
  const [error, setError] = useState<string | null>(null)
  const [picks, setPicks] = useState<Picks>({})
  const [selected, select] = useState<number | null>(null)
  const [docs, setDocs] = useState<MergeDocuments | null>(null)
  const loads = useRef(0)
  const load = useMemo(
    () => async () => {
      const own = ++loads.current
      try {
        await ed.flush()
        const found = await branches.preview(branchFileKey, direction)
        // Ignore a response that arrives after a newer request was made.
        if (own !== loads.current) return
        setError(null)
        setPreview(found)
        const ids = new Set(found.conflicts.map(({ id }) => id))
        setPicks((before) => Object.fromEntries(Object.entries(before).filter(([id]) => ids.has(id))))
        select((before) =>
          before !== null && found.chunks[before] ? before : (found.chunks[0]?.index ?? null),
        )
      } catch (failure) {
        if (own === loads.current) setError(errorMessageForUsers(failure) ?? '')
      }
    },
    [ed, branches, branchFileKey, direction],
  )
  useEffect(() => {
    const made = new MergeDocuments(branches, (hash) => ed.images.bytes(hash))
    setDocs(made)
    void load()
    return () => {
      loads.current++
      made.destroy()
    }
  }, [ed, branches, load])
  return { preview, error, picks, setPicks, selected, select, docs, load }
}

export type MergePreviewState = ReturnType<typeof useMergePreview>
