// Runs in the browser: the fields that people write words into, one at a time, and a plain one.
import { type ReactNode, useState } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { InlineEdit, RenameField, TextArea, TextInput } from '../../src/renderer/design/index.ts'
import { EditorContext, type EditorController } from '../../src/renderer/editor/controller/controller.ts'
import { Composer } from '../../src/renderer/editor/features/comments/Composer.tsx'
import { segmentsOf, type Written } from '../../src/renderer/editor/features/comments/view.ts'
import '../../src/renderer/editor/features/comments/comments.css'
import { CommitArea } from '../../src/renderer/editor/features/social/panel/fields.tsx'
import { RenameInput } from '../../src/renderer/editor/panel/components/RenameInput.tsx'
import type { MessageSegment } from '../../src/shared/comments/records.ts'
import '../../src/renderer/design/base.css'

const PEOPLE = ['Ann Lee', 'Bo', 'Çağla'].map((name) => ({ id: name, name, email: null }))
const EDITOR = { source: { fileKey: 'laws', images: null } } as unknown as EditorController
/** Stands for somebody's name in the text, as one letter of the plain field. */
const NAME = '\ue000'

let root: Root | null = null
/** What the field has given away. */
let given: string | null = null
let sent: Written | null = null
const give = (text: string | null) => void (given = text ?? given)

function Kept({
  text,
  field,
}: {
  text: string
  field: (text: string, set: (text: string) => void) => ReactNode
}) {
  const [now, set] = useState(text)
  return field(now, (next) => {
    give(next)
    set(next)
  })
}

const comment = (written: Written) => (
  <EditorContext.Provider value={EDITOR}>
    <Composer
      label="Comment"
      people={PEOPLE}
      edits
      autoFocus
      written={written}
      onSubmit={async (now) => {
        sent = now
      }}
      onCancel={() => {}}
    />
  </EditorContext.Provider>
)

const FIELDS = {
  comment: (text: string) => comment({ message: text, mentions: [] }),
  layer: (text: string) => <RenameField value={text} onDone={give} />,
  file: (text: string) => <InlineEdit label="Rename" value={text} editing onCommit={give} />,
  property: (text: string) => <RenameInput value={text} onDone={give} />,
  typed: (text: string) => (
    <Kept text={text} field={(now, set) => <TextInput label="Search" value={now} onChange={set} />} />
  ),
  note: (text: string) => <TextArea label="Note" value={text} onCommit={give} />,
  caption: (text: string) => (
    <CommitArea label="Caption" value={text} rows={4} disabled={false} onCommit={give} />
  ),
  line: (text: string) => <input defaultValue={text} />,
  lines: (text: string) => <textarea spellCheck={false} defaultValue={text} />,
}
export type FieldKind = keyof typeof FIELDS

const fieldOf = () => document.querySelector<HTMLElement>('.comment-field, input, textarea')!

let states: unknown[] = []

function show(field: ReactNode) {
  root?.unmount()
  root = createRoot(document.getElementById('root')!)
  given = sent = null
  states = []
  flushSync(() => root!.render(field))
}

/** With the caret before the text. */
function open(kind: FieldKind, text: string) {
  show(FIELDS[kind](text))
  const field = fieldOf()
  field.focus()
  if (isPlain(field)) return field.setSelectionRange(0, 0)
  getSelection()!.selectAllChildren(field)
  getSelection()!.collapseToStart()
}

const isPlain = (field: Element) => field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement

type State = [text: string, from: number, to: number]

/** What people see in the field, and where the selection is in it. */
function read(): State {
  const field = fieldOf()
  if (isPlain(field)) return [field.value, field.selectionStart!, field.selectionEnd!]
  return readRich(field)
}

/** Also within a span, which the browser puts around what was a list. */
const endsInBlock = (node: Node | null): boolean =>
  !!node && (BLOCKS.has(node.nodeName) || (node.nodeName === 'SPAN' && endsInBlock(node.lastChild)))

const BLOCKS = new Set(['DIV', 'LI', 'UL', 'OL', 'P'])

function readRich(field: Element): State {
  const selection = getSelection()!
  const range = selection.rangeCount ? selection.getRangeAt(0) : null
  let text = ''
  let [from, to] = [-1, -1]
  /** Whether something stands in the line already, be it nothing but a line break. */
  let isBegun = false
  const note = (node: Node, offset: number) => {
    if (range?.startContainer === node && range.startOffset === offset && from < 0) from = text.length
    if (range?.endContainer === node && range.endOffset === offset) to = text.length
  }
  const walk = (node: Node) => {
    if (node instanceof Text) {
      for (let at = 0; at <= node.length; at++) {
        note(node, at)
        text += node.data[at] ?? ''
      }
      if (node.length > 0) isBegun = !node.data.endsWith('\n')
      return
    }
    const element = node as Element
    if (element.hasAttribute('data-mention')) {
      text += NAME
      isBegun = true
      return
    }
    if (element.nodeName === 'BR') {
      text += '\n'
      isBegun = false
      return
    }
    const isBlock = node !== field && BLOCKS.has(element.nodeName)
    if (isBlock && isBegun) {
      text += '\n'
      isBegun = false
    }
    const start = text.length
    node.childNodes.forEach((child, at) => {
      if (endsInBlock(child.previousSibling) && !BLOCKS.has(child.nodeName)) {
        text += '\n'
        isBegun = false
      }
      note(node, at)
      walk(child)
    })
    // the last line break of a block only holds its line open
    if (
      (isBlock || node === field) &&
      !endsInBlock(node.lastChild) &&
      text.length > start &&
      text.endsWith('\n')
    ) {
      text = text.slice(0, -1)
      from = Math.min(from, text.length)
      to = Math.min(to, text.length)
      isBegun = true
    }
    note(node, node.childNodes.length)
    if (isBlock && text.length > start) isBegun = true
  }
  walk(field)
  return [text.replaceAll('\u00a0', ' '), from, to]
}

// the page itself notes what each step has led to: it need not be asked in between
window.addEventListener(
  'keydown',
  (event) => {
    if (event.key !== 'F9') return
    event.preventDefault()
    event.stopPropagation()
    states.push([...read(), fieldOf().innerHTML])
  },
  true,
)

/** The lines of a message, those of lists without their marks. */
function linesOf(segments: readonly MessageSegment[]): string {
  let text = ''
  let isList = false
  for (const each of segments) {
    const wasList = isList
    isList = 'children' in each
    if (text && (isList || wasList)) text += '\n'
    text +=
      'children' in each
        ? each.children.map(({ children }) => linesOf(children).replace(/\n$/, '')).join('\n')
        : each.t
  }
  return text
}
const withNames = (text: string) => text.replace(/@(Ann Lee|Bo|Çağla)/g, NAME)

const page = {
  open,
  read,
  states: () => states,
  given: () => given,
  /** What was sent, and what its field shows once it is opened again. */
  sent: () => {
    const now = sent
    if (!now) return null
    show(comment(now))
    return { message: now.message, again: withNames(read()[0]), lines: withNames(linesOf(segmentsOf(now))) }
  },
}
export type WrittenPage = typeof page
Object.assign(window, { written: page })
