/*
 * Lists the results in blocks of rows that are rendered lazily, and turns clicks into selections
 * on the canvas. Each block gets a height calculated from its rows, so that the list can be laid
 * out before the rows exist. A click goes through one stable callback, which updates the finder's
 * current index, opens the result's page and sets the engine's selection. The finder's index comes
 * back as a prop and makes the matching row scroll into view.
 */
import { Fragment, type MouseEvent, memo, useCallback, useEffect, useRef } from 'react'
import { Icon, tooltipProps, useT } from '../../../design/index.ts'
import { LazyBlock } from '../../components/LazyBlock.tsx'
import { useCurrentPage, useEditor, useEngineSelection, usePages } from '../../controller/hooks.ts'
import { editorLayerIcon, layerTypeName } from '../../layers/layer-icons.ts'
import type { Finder } from './finder.ts'
import { HighlightedMatch } from './HighlightedMatch.tsx'
import type { FindResult } from './search.ts'

const ROWS_PER_BLOCK = 50
/** Height of a result in px. */
const ROW_HEIGHT = 32
/** Height of a result that also shows the name of its parent, in px. */
const TALL_ROW_HEIGHT = 44
/** Height of a page's name above its results, in px. */
const PAGE_NAME_HEIGHT = 32

interface ResultsProps {
  finder: Finder
  results: readonly FindResult[]
  /** Whether the results are grouped by page, with the page's name above each group. */
  headed: boolean
  /**
   * Index of the current result in the whole list, not in its block or page, or -1 if there is
   * none.
   */
  at: number
}

export function FindResultList({ finder, results, headed: groupByPage, at: currentIndex }: ResultsProps) {
  const t = useT()
  const { store, engine } = useEditor()
  const pages = usePages()
  const page = useCurrentPage(store)
  const selected = new Set(useEngineSelection(store).refs)
  /** Id of the result at which a range starts if the user clicks another one with Shift. */
  const anchor = useRef<string | null>(null)
  // Lets the click callback read the newest results without depending on them. It therefore keeps
  // its identity, and memoised rows aren't rendered again just because the results changed.
  const latest = useRef(results)
  latest.current = results

  const pick = useCallback(
    (event: MouseEvent, index: number) => {
      const all = latest.current
      const result = all[index]!
      // Gives -1 without Shift, and also if the anchor is no longer among the results. The click
      // then counts as an ordinary one.
      const from = event.shiftKey ? all.findIndex(({ id }) => id === anchor.current) : -1
      if (from >= 0) {
        finder.set({ at: index })
        if (!finder.openPage(result.page)) return
        // Works in both directions: with the anchor at 5 and a click on 2, the slice is 2 to 6,
        // which covers results 2 to 5. The anchor stays, so another Shift+click starts from the
        // same result.
        const range = all.slice(Math.min(from, index), Math.max(from, index) + 1)
        // A range can span several pages, but only the layers on the page that was just opened are
        // selected.
        return engine.setSelection(range.filter((each) => each.page === result.page).map(({ id }) => id))
      }
      anchor.current = result.id
      if (!event.metaKey && !event.ctrlKey) return finder.showResult(index)
      finder.set({ at: index })
      if (!finder.openPage(result.page)) return
      const { refs } = engine.getSelection()
      const others = refs.filter((ref) => ref !== result.id)
      // Toggles the result: if filtering made the list shorter, the layer was selected and is now
      // left out; otherwise it is added.
      engine.setSelection(others.length < refs.length ? others : [...refs, result.id])
    },
    [finder, engine],
  )

  // Returns null for no heading, and an empty string for a heading whose page isn't found, so
  // callers must compare with null. The first result always differs from the missing one before it
  // and gets a heading.
  const headAt = (index: number) =>
    groupByPage && results[index]!.page !== results[index - 1]?.page
      ? (pages.find(({ guid }) => guid === results[index]!.page)?.name ?? '')
      : null
  const blocks = []
  for (let start = 0; start < results.length; start += ROWS_PER_BLOCK) {
    const some = results.slice(start, start + ROWS_PER_BLOCK)
    // Has to match what the rows take up. For example, 50 results of which 10 have a parent, with
    // one page heading, give 40 × 32 + 10 × 44 + 32 = 1752 px.
    const height = some.reduce(
      (sum, { parent }, i) =>
        sum + (parent ? TALL_ROW_HEIGHT : ROW_HEIGHT) + (headAt(start + i) === null ? 0 : PAGE_NAME_HEIGHT),
      0,
    )
    // The block with the current result is eager, because its row has to be mounted to scroll
    // itself into view.
    blocks.push(
      <LazyBlock
        key={start}
        eager={start === 0 || (currentIndex >= start && currentIndex < start + ROWS_PER_BLOCK)}
        height={height}
      >
        {() =>
          some.map((result, i) => {
            const head = headAt(start + i)
            return (
              <Fragment key={result.id}>
                {head !== null && <div className="find-page">{head}</div>}
                <FindResultRow
                  result={result}
                  index={start + i}
                  current={start + i === currentIndex}
                  selected={result.page === page && selected.has(result.id)}
                  onPick={pick}
                />
              </Fragment>
            )
          })
        }
      </LazyBlock>,
    )
  }
  return (
    <div className="find-results" role="listbox" aria-label={t('Results')} aria-multiselectable>
      {blocks}
    </div>
  )
}

interface ResultProps {
  result: FindResult
  index: number
  current: boolean
  selected: boolean
  onPick: (event: MouseEvent, index: number) => void
}

const FindResultRow = memo(function Result({ result, index, current, selected, onPick }: ResultProps) {
  const t = useT()
  const row = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (!current) return
    row.current?.scrollIntoView({ block: 'nearest' })
    // If the focus is in the list, move it to the current result, so that the arrow keys continue from there.
    if (document.activeElement?.role === 'option') row.current?.focus({ preventScroll: true })
  }, [current])
  const kind = t(layerTypeName(result))
  return (
    <div
      ref={row}
      role="option"
      tabIndex={-1}
      aria-selected={selected}
      aria-current={current || undefined}
      className="find-result"
      data-id={result.id}
      data-filter={result.filter}
      onClick={(event) => onPick(event, index)}
    >
      <span role="img" aria-label={kind} className="find-kind" {...tooltipProps(kind)}>
        <Icon name={editorLayerIcon(result)} />
      </span>
      <span className="find-label">
        <HighlightedMatch {...result} />
      </span>
      {result.parent && <small>{result.parent}</small>}
    </div>
  )
})
