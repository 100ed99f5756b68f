// Runs in the browser. Shows the controls that `ui.ts` measures: our list and another library's list with 50,000 layers
// each, a long menu and the colour picker.
import { useVirtualizer } from '@tanstack/react-virtual'
import { useCallback, useRef, useState } from 'react'
import { createRoot } from 'react-dom/client'
import {
  ColorPicker,
  type IconName,
  LayerRow,
  MenuButton,
  Popover,
  useApplyTheme,
  VirtualList,
} from '../../src/renderer/design/index.ts'
import '../../src/renderer/design/base.css'
import type { PickerPaint } from '../../src/shared/design/paint.ts'

/**
 * The query string picks one entry of `PAGES`, and `Bench` applies the theme and mounts that entry
 * in a box of 240 by 800 pixels. The lists derive everything that a row shows from its index, so
 * no data exists per layer, and the same count and row height go to each list. The overlays keep
 * one piece of state, whether the picker is open. The callbacks for locking, hiding, selecting and
 * changing do nothing, so using the controls leaves their content as it was.
 */
const COUNT = 50_000
const ROW = 32
/**
 * Rows 0, 10, 20 and so on are frames. The nine rows after each one get depth 1 and so appear as
 * its children.
 */
const isFrame = (index: number) => index % 10 === 0
const ICONS: readonly IconName[] = ['16.text', '16.rectangle', '16.vector', '16.image']
/**
 * Row 10 gets the frame icon. Row 11 has the remainder 3 and gets the image icon. The remainder is
 * 0 to 3, so the last fallback only satisfies the type checker.
 */
const iconOf = (index: number): IconName => (isFrame(index) ? '16.frame' : (ICONS[index % 4] ?? '16.text'))

/** Our list with the same simple rows as in the other library's list. This compares only the lists, not their rows. */
function PlainList() {
  // The empty dependency list keeps this function the same object in every render, so the list
  // doesn't receive a new `renderRow` when nothing changed.
  const renderRow = useCallback((index: number) => <div>Layer {index}</div>, [])
  return <VirtualList count={COUNT} rowHeight={ROW} renderRow={renderRow} label="Layers" />
}

function LayerList() {
  const renderRow = useCallback(
    (index: number) => (
      <LayerRow
        id={String(index)}
        depth={isFrame(index) ? 0 : 1}
        name={`Layer ${index}`}
        icon={iconOf(index)}
        expanded={isFrame(index) ? true : undefined}
        onToggleLock={() => {}}
        onToggleVisible={() => {}}
      />
    ),
    [],
  )
  return <VirtualList count={COUNT} rowHeight={ROW} renderRow={renderRow} label="Layers" role="tree" />
}

/** The other library's list, as in its guide. Each row is only a `div` with the layer's name. */
function TanstackList() {
  const parent = useRef<HTMLDivElement>(null)
  const list = useVirtualizer({
    count: COUNT,
    // Read through a function, because the ref is still null during the first render.
    getScrollElement: () => parent.current,
    estimateSize: () => ROW,
    overscan: 8,
  })
  // The outer element scrolls. The inner one is as high as all rows together, 50,000 × 32 =
  // 1,600,000 pixels, which gives the scrollbar its full range although only the virtual rows
  // exist. Each row is moved to its place from the top.
  return (
    <div ref={parent} className="peer" style={{ height: '100%', overflow: 'auto' }}>
      <div style={{ height: list.getTotalSize(), position: 'relative' }}>
        {list.getVirtualItems().map((row: { key: number; index: number; start: number; size: number }) => (
          <div
            key={row.key}
            style={{
              position: 'absolute',
              top: 0,
              left: 0,
              width: '100%',
              height: row.size,
              transform: `translateY(${row.start}px)`,
            }}
          >
            Layer {row.index}
          </div>
        ))}
      </div>
    </div>
  )
}

const ENTRIES = Array.from({ length: 200 }, (_, at) => ({
  id: `${at}`,
  label: `Entry ${at}`,
  shortcut: 'Ctrl+K',
}))
const BLUE: PickerPaint = { type: 'SOLID', color: { r: 0.05, g: 0.6, b: 1, a: 1 }, opacity: 1 }
/**
 * The padding matters for small numbers: entry 0 is 4096, hex 1000, and becomes `#001000`. The
 * last entry, 16,104,096, still fits into six digits.
 */
const COLORS = Array.from(
  { length: 24 },
  (_, at) => `#${(at * 700_000 + 4096).toString(16).padStart(6, '0')}`,
)

function Overlays() {
  const [picking, setPicking] = useState(false)
  const anchor = useRef<HTMLButtonElement>(null)
  return (
    <>
      <MenuButton label="Menu" entries={ENTRIES} onSelect={() => {}}>
        Menu
      </MenuButton>
      <button ref={anchor} type="button" onClick={() => setPicking(!picking)}>
        Picker
      </button>
      {picking && (
        <ColorPicker
          anchor={anchor}
          value={BLUE}
          onChange={() => {}}
          documentColors={COLORS}
          onClose={() => setPicking(false)}
        />
      )}
    </>
  )
}

const PAGES: Record<string, () => React.ReactNode> = {
  plain: PlainList,
  layers: LayerList,
  peer: TanstackList,
  overlays: Overlays,
}
/**
 * `location.search` includes the question mark, so `?layers` has to lose its first character to
 * match a key.
 */
const Page = PAGES[location.search.slice(1)] ?? Popover

function Bench() {
  useApplyTheme()
  // The lists need a fixed height to fill. At 32 pixels a row, 800 pixels show 25 rows.
  return (
    <div style={{ height: 800, width: 240 }}>
      <Page />
    </div>
  )
}

createRoot(document.getElementById('root') as HTMLElement).render(<Bench />)
