/*
 * Draws the tool buttons, undo and redo, the zoom level and a line about the selection, all for
 * one `EngineStore`. Hooks read what is shown from the store, while clicks call the engine
 * directly. After a click, the focus goes back to the canvas, because the clicked button could
 * otherwise keep it.
 */
import type { EngineToolName } from '../../../engine/index.ts'
import type { EngineStore } from '../editor/controller/engine-store.ts'
import { useCamera, useEngineSelection, useTopic, useUndoState } from '../editor/controller/hooks.ts'
import { useNodeRecord } from './use-node.ts'

/**
 * The key is just text for the tooltip; nothing here listens for it. An empty one leaves out the
 * brackets.
 */
const TOOL_BUTTONS: readonly [EngineToolName, label: string, key: string][] = [
  ['MOVE', 'Move', 'V'],
  ['FRAME', 'Frame', 'F'],
  ['RECTANGLE', 'Rectangle', 'R'],
  ['ELLIPSE', 'Ellipse', 'O'],
  ['LINE', 'Line', 'L'],
  ['ARROW', 'Arrow', '⇧L'],
  ['POLYGON', 'Polygon', ''],
  ['STAR', 'Star', ''],
  ['PEN', 'Pen', 'P'],
  ['PENCIL', 'Pencil', '⇧P'],
  ['HAND', 'Hand tool', 'H'],
  ['TEXT', 'Text', 'T'],
]

const focusCanvas = (store: EngineStore) => store.engine.canvas?.focus({ preventScroll: true })

export function Toolbar({ store }: { store: EngineStore }) {
  const tool = useTopic(store, 'tool', (each) => each.tool)
  const undo = useUndoState(store)
  // Returns a click handler, so the action doesn't run during rendering.
  const run = (action: () => void) => () => {
    action()
    focusCanvas(store)
  }
  const { engine } = store
  return (
    <div className="playground-toolbar" role="toolbar" aria-label="Tools">
      {TOOL_BUTTONS.map(([name, label, key]) => (
        <button
          key={name}
          type="button"
          aria-pressed={tool === name}
          title={key ? `${label} (${key})` : label}
          onClick={run(() => engine.setTool(name))}
        >
          {label}
        </button>
      ))}
      <hr />
      <button
        type="button"
        disabled={!undo.canUndo}
        title={undo.undoLabel ? `Undo ${undo.undoLabel}` : 'Undo'}
        onClick={run(() => engine.undo())}
      >
        Undo
      </button>
      <button
        type="button"
        disabled={!undo.canRedo}
        title={undo.redoLabel ? `Redo ${undo.redoLabel}` : 'Redo'}
        onClick={run(() => engine.redo())}
      >
        Redo
      </button>
      <hr />
      <ZoomToFitButton store={store} />
      <SelectionInfo store={store} />
    </div>
  )
}

function ZoomToFitButton({ store }: { store: EngineStore }) {
  // Read here and not in `Toolbar`, so that a change of the camera doesn't render all the buttons
  // again.
  const { zoom } = useCamera(store)
  return (
    <button
      type="button"
      className="playground-zoom"
      title="Zoom to fit (⇧1)"
      onClick={() => {
        store.engine.command('ZOOM_TO_FIT')
        focusCanvas(store)
      }}
    >
      {Math.round(zoom * 100)}%
    </button>
  )
}

function SelectionInfo({ store }: { store: EngineStore }) {
  const { refs } = useEngineSelection(store)
  // Hooks can't be skipped, so an empty selection passes null. With several layers the first is
  // read, although only their number is shown.
  const node = useNodeRecord(store, refs[0] ?? null)
  return <span className="playground-selection">{describeSelection(refs.length, node)}</span>
}

/**
 * Keeps two decimals at most: 12.3456 becomes 1235 after scaling and rounding, then 12.35. A
 * missing size counts as 0.
 */
const rounded = (value = 0) => Math.round(value * 100) / 100

/**
 * With one layer selected, the text is empty if its record is null.
 */
function describeSelection(count: number, node: ReturnType<typeof useNodeRecord>): string {
  if (!count) return 'Nothing selected'
  if (count > 1) return `${count} layers`
  return node ? `${node.name} · ${rounded(node.size?.x)} × ${rounded(node.size?.y)}` : ''
}
