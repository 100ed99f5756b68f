/** Interactive samples, which behave as in the application. */
import { type MouseEvent, useRef, useState } from 'react'
import { hexToRgba, rgbToHex } from '../../../shared/design/color.ts'
import { BLACK } from '../../../shared/design/mix.ts'
import type { PickerPaint } from '../../../shared/design/paint.ts'
import { type EditorModeId, toolGroupOf } from '../../../shared/design/tool-groups.ts'
import type { ToolId } from '../../../shared/design/tools.ts'
import {
  Button,
  ColorInput,
  ColorPicker,
  ContextMenu,
  Dialog,
  EditorToolbar,
  FileCard,
  InlineEdit,
} from '../../design/index.ts'
import { SampleCell } from '../context.tsx'

/** A toolbar that remembers the last used tool of each group. */
export function LiveToolbar() {
  // The toolbar is fully controlled: tool, remembered group tools and mode live here and return to
  // it as props.
  const [tool, setTool] = useState<ToolId>('move')
  // Maps a group to the tool last chosen in it. It starts empty, so a group has no entry until one
  // of its tools is used.
  const [groupTools, setGroupTools] = useState<Record<string, ToolId>>({})
  const [mode, setMode] = useState<EditorModeId>('design')
  // Selects the tool and then records it under its group. The group is looked up with the current
  // mode, since toolGroupOf takes both.
  const choose = (next: ToolId) => {
    setTool(next)
    const group = toolGroupOf(next, mode)
    // A tool without a group leaves the record untouched. Otherwise a new object is made, because
    // React skips the update when it gets the same reference back.
    if (group) setGroupTools({ ...groupTools, [group]: next })
  }
  return <EditorToolbar tool={tool} groupTools={groupTools} onTool={choose} mode={mode} onMode={setMode} />
}

/**
 * The picker reports a chosen variable by id, and the log line looks its name up here: accent is
 * noted as "variable color/accent".
 */
const VARIABLES = [
  { id: 'brand', name: 'color/brand', color: '#0d99ff' },
  { id: 'accent', name: 'color/accent', color: '#ff24bd' },
]
/**
 * Channels run from 0 to 1, so 44 / 255 is about 0.173, the same grey as #2c2c2c.
 */
const DARK = { r: 44 / 255, g: 44 / 255, b: 44 / 255, a: 1 }

/** A fill with its colour picker, as in the design panel. Below them are the last three events of the picker. */
export function LiveColorPicker({ documentColors }: { documentColors: readonly string[] }) {
  // This one paint feeds both the field and the picker. Its opacity is a fraction, while the field
  // works in percent: a missing opacity counts as 1 and shows as 100, and 45 is stored as 0.45.
  // The rounding matters because 0.29 * 100 gives 28.999999999999996. A colour set in the field
  // makes the paint solid again, with BLACK standing in for text that hexToRgba cannot read.
  const [paint, setPaint] = useState<PickerPaint>({ type: 'SOLID', color: hexToRgba('#4f8ff7') ?? BLACK })
  const [open, setOpen] = useState(false)
  const [log, setLog] = useState<string[]>([])
  // Points at the element around the whole field, so the picker is anchored to that and not to the
  // swatch alone. The picker is rendered only after a click, when the element is already mounted.
  const field = useRef<HTMLDivElement>(null)
  // Adds an event and keeps the last three: a, b, c followed by d leaves b, c, d. The updater form
  // keeps both entries when two notes fall into one batch.
  const note = (event: string) => setLog((events) => [...events, event].slice(-3))
  return (
    <div ref={field} className="gallery-picker">
      <ColorInput
        label="Fill"
        color={paint.type === 'SOLID' ? rgbToHex(paint.color ?? BLACK) : '#000000'}
        opacity={Math.round((paint.opacity ?? 1) * 100)}
        onColor={(hex) => setPaint({ ...paint, type: 'SOLID', color: hexToRgba(hex) ?? BLACK })}
        onOpacity={(percent) => setPaint({ ...paint, opacity: percent / 100 })}
        onSwatchClick={() => setOpen(!open)}
      />
      {open && (
        <ColorPicker
          anchor={field}
          placement="right"
          value={paint}
          documentColors={documentColors}
          colorVariables={VARIABLES}
          contrastBackground={DARK}
          onPickVariable={(id) => note(`variable ${VARIABLES.find((one) => one.id === id)?.name}`)}
          onChange={(next, { final, source }) => {
            // Each change is stored, including those during a drag, so field and picker stay in
            // step.
            setPaint(next)
            // Intermediate changes are left out of the log, as a single drag would push the older
            // events out at once.
            if (final) note(`${source} ✓`)
          }}
          onClose={() => setOpen(false)}
        />
      )}
      <small>{log.join(' · ') || 'Click the swatch'}</small>
    </div>
  )
}

export function LiveInlineEdit() {
  // Replaced on commit, so the committed text becomes the value from which the next edit starts.
  const [name, setName] = useState('Logo.svg')
  const [editing, setEditing] = useState(false)
  return (
    <SampleCell id="InlineEdit/double click">
      <InlineEdit
        label="Rename"
        value={name}
        select="name"
        editOnDoubleClick
        editing={editing}
        onEditingChange={setEditing}
        onCommit={setName}
      />
    </SampleCell>
  )
}

export function MenuToDialogSample() {
  // Serves as both position and open flag: null means that no menu is rendered.
  const [at, setAt] = useState<{ x: number; y: number } | null>(null)
  // Kept apart from the menu position, and the dialog is rendered outside the menu's condition, so
  // the dialog stays when the menu closes and unmounts.
  const [asking, setAsking] = useState(false)
  const close = () => setAsking(false)
  const onContextMenu = (event: MouseEvent) => {
    // Keeps the browser's own context menu from opening over this one.
    event.preventDefault()
    // Keeps the event from context menu handlers on enclosing elements.
    event.stopPropagation()
    // Stores viewport coordinates, which do not include page scroll.
    setAt({ x: event.clientX, y: event.clientY })
  }
  return (
    <div className="gallery-stage" onContextMenu={onContextMenu}>
      Right-click → Delete…
      {at && (
        <ContextMenu
          context
          at={at}
          entries={[{ id: 'delete', label: 'Delete…' }]}
          onSelect={() => setAsking(true)}
          onClose={() => setAt(null)}
        />
      )}
      <Dialog
        title="Delete folder?"
        open={asking}
        onClose={close}
        footer={
          <>
            <Button onClick={close}>Cancel</Button>
            <Button variant="destructive" onClick={close}>
              Delete
            </Button>
          </>
        }
      >
        "Clients" and its 4 files move to the trash.
      </Dialog>
    </div>
  )
}

/** Returns an invented file thumbnail in the given hue, as a data URL. */
export function createDemoThumbnail(hue: number): string {
  // Takes the position, size, corner radius and fill of one rectangle and returns its markup.
  const rect = (x: number, y: number, w: number, h: number, r: number, fill: string) =>
    `<rect x="${x}" y="${y}" width="${w}" height="${h}" rx="${r}" fill="${fill}"/>`
  const strong = `hsl(${hue} 70% 55%)`
  // SVG paints in document order, so the full-size background must come first and the white card
  // second. The card is centred: (268 - 160) / 2 = 54 and (151 - 107) / 2 = 22. The last three
  // shapes lie on the card.
  const shapes = [
    rect(0, 0, 268, 151, 0, `hsl(${hue} 30% 92%)`),
    rect(54, 22, 160, 107, 4, '#ffffff'),
    rect(66, 34, 70, 8, 2, strong),
    rect(66, 50, 136, 44, 3, `hsl(${hue} 60% 85%)`),
    rect(66, 102, 40, 14, 3, strong),
  ]
  // The namespace is required: an SVG loaded as an image is parsed as XML and is not drawn without
  // it.
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="268" height="151">${shapes.join('')}</svg>`
  // The encoding is needed because the markup contains # and %. An unescaped # in #ffffff would
  // begin the URL fragment and cut the image off there.
  return `data:image/svg+xml,${encodeURIComponent(svg)}`
}

/**
 * The hue supplies key, id and title as well as the picture, so the three numbers must differ.
 */
export const ThumbnailSamples = () => (
  <div role="listbox" aria-label="Thumbnails" className="gallery-thumbs">
    {[210, 280, 20].map((hue) => (
      <FileCard key={hue} id={`${hue}`} title={`Hue ${hue}`} thumbnail={createDemoThumbnail(hue)} />
    ))}
  </div>
)
