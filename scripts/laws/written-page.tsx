// Runs in the browser. Shows one of the application's text fields at a time, or a plain browser field to compare it
// with.
import { type ClipboardEvent, type FormEvent, type ReactNode, useState } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { InlineEdit, RenameField, TextArea, TextInput } from '../../src/renderer/design/index.ts'
import { EditorContext, type EditorController } from '../../src/renderer/editor/controller/controller.ts'
import { CommentField } from '../../src/renderer/editor/features/comments/CommentField.tsx'
import { segmentsToCommentContent } from '../../src/renderer/editor/features/comments/comment-field-rules.ts'
import { readSegments } from '../../src/renderer/editor/features/comments/segments.ts'
import { type CommentContent, segmentsOf } from '../../src/renderer/editor/features/comments/view.ts'
import '../../src/renderer/editor/features/comments/comments.css'
import { DeferredCommitTextArea } from '../../src/renderer/editor/features/social/panel/fields.tsx'
import { RenameInput } from '../../src/renderer/editor/panel/components/RenameInput.tsx'
import { emojiName, FREQUENT } from '../../src/shared/comments/emoji.ts'
import type { MessageSegment } from '../../src/shared/comments/records.ts'
import '../../src/renderer/design/base.css'
import { charactersToMentions, MENTION_CHARACTERS, mentionsToCharacters } from './mention-characters.ts'

const MENTIONABLE = Object.keys(MENTION_CHARACTERS).map((name) => ({ id: name, name, email: null }))
const EDITOR = { source: { fileKey: 'laws', images: null } } as unknown as EditorController

let root: Root | null = null
/** The last text that the field has reported to the application. */
let given: string | null = null
// The last comment that was sent.
let sent: CommentContent | null = null
const reportText = (text: string | null) => void (given = text ?? given)

function FieldWithState({
  text,
  field,
}: {
  text: string
  field: (text: string, set: (text: string) => void) => ReactNode
}) {
  const [now, set] = useState(text)
  return field(now, (next) => {
    reportText(next)
    set(next)
  })
}

const commentField = (written: CommentContent) => (
  <EditorContext.Provider value={EDITOR}>
    <CommentField
      label="Comment"
      people={MENTIONABLE}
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

/** When text is pasted, replaces the characters that stand for people by the people's names. */
function pasteMentionsAsNames(event: ClipboardEvent<HTMLTextAreaElement>) {
  const text = event.clipboardData.getData('text/plain')
  if (charactersToMentions(text) === text) return
  event.preventDefault()
  document.execCommand('insertText', false, charactersToMentions(text))
}

/**
 * After a paste, the up and down keys in a plain browser field still use the column in which the caret was before.
 * Setting the selection again resets this column.
 */
function resetCaretColumnAfterPaste({ nativeEvent, currentTarget }: FormEvent<HTMLTextAreaElement>) {
  const { selectionStart, selectionEnd } = currentTarget
  if ((nativeEvent as InputEvent).inputType !== 'insertFromPaste') return
  currentTarget.setSelectionRange(0, 0)
  currentTarget.setSelectionRange(selectionStart, selectionEnd)
}

const FIELDS = {
  comment: (text: string) => commentField({ message: text, mentions: [] }),
  layer: (text: string) => <RenameField value={text} onDone={reportText} />,
  file: (text: string) => <InlineEdit label="Rename" value={text} editing onCommit={reportText} />,
  property: (text: string) => <RenameInput value={text} onDone={reportText} />,
  typed: (text: string) => (
    <FieldWithState
      text={text}
      field={(now, set) => <TextInput label="Search" value={now} onChange={set} />}
    />
  ),
  note: (text: string) => (
    <FieldWithState text={text} field={(now, set) => <TextArea label="Note" value={now} onCommit={set} />} />
  ),
  caption: (text: string) => (
    <FieldWithState
      text={text}
      field={(now, set) => (
        <DeferredCommitTextArea label="Caption" value={now} rows={4} disabled={false} onCommit={set} />
      )}
    />
  ),
  line: (text: string) => <input defaultValue={text} />,
  lines: (text: string) => (
    <textarea
      spellCheck={false}
      defaultValue={text}
      onInput={resetCaretColumnAfterPaste}
      onPaste={pasteMentionsAsNames}
    />
  ),
}
export type FieldKind = keyof typeof FIELDS

const currentField = () => document.querySelector<HTMLElement>('.comment-field, input, textarea')!

type State = [text: string, from: number, to: number]
let states: [...State, markup: string][] = []

function renderField(field: ReactNode) {
  root?.unmount()
  root = createRoot(document.getElementById('root')!)
  given = sent = null
  states = []
  flushSync(() =>
    root!.render(
      <>
        {field}
        <button type="button">Next</button>
      </>,
    ),
  )
}

/** The texts that the F8 key copies, one after the other. */
let copied: string[] = []

/** Shows a field with the caret before its text. Returns the field's position on the page. */
async function openField(kind: FieldKind, text: string, textsToCopy: string[]) {
  renderField(FIELDS[kind](text))
  copied = textsToCopy
  const field = currentField()
  field.focus()
  if (isPlainField(field)) field.setSelectionRange(0, 0)
  else {
    getSelection()!.selectAllChildren(field)
    getSelection()!.collapseToStart()
  }
  await navigator.clipboard.writeText('before')
  const { left, top } = field.getBoundingClientRect()
  return [left, top] as const
}

/** Copies a text as plain text and as HTML, like programs with formatted text do. */
function copyAsFormattedText(text: string) {
  const toClipboard = (event: globalThis.ClipboardEvent) => {
    event.preventDefault()
    event.stopImmediatePropagation()
    event.clipboardData!.setData('text/plain', text)
    event.clipboardData!.setData('text/html', `<h1>${text}</h1>`)
  }
  // Allow copying even if nothing is selected.
  const allow = (event: Event) => event.preventDefault()
  window.addEventListener('copy', toClipboard, true)
  window.addEventListener('beforecopy', allow, true)
  document.execCommand('copy')
  window.removeEventListener('copy', toClipboard, true)
  window.removeEventListener('beforecopy', allow, true)
}

function pickEmoji() {
  for (const label of ['Add emoji', emojiName(FREQUENT[0]!)])
    flushSync(() => document.querySelector<HTMLElement>(`button[aria-label="${label}"]`)!.click())
}

const isPlainField = (field: Element) =>
  field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement

/** Returns the field's visible text and selection. */
function readFieldState(): State {
  const field = currentField()
  if (isPlainField(field)) return [field.value, field.selectionStart!, field.selectionEnd!]
  return readFormattedState(field)
}

/**
 * Whether a node is a block element or ends with one. Also searches `span` elements, because browsers may leave one
 * around a former list.
 */
const endsInBlock = (node: Node | null): boolean =>
  !!node && (BLOCKS.has(node.nodeName) || (node.nodeName === 'SPAN' && endsInBlock(node.lastChild)))

const BLOCKS = new Set(['DIV', 'LI', 'UL', 'OL', 'P'])

function readFormattedState(field: Element): State {
  const selection = getSelection()!
  const range = selection.rangeCount ? selection.getRangeAt(0) : null
  let text = ''
  let [from, to] = [-1, -1]
  /** Whether the current line has any content, even if only a line break. */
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
      text += mentionsToCharacters(element.textContent)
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
    // The last line break of a block only makes its last line visible and isn't part of the text.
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

// Actions for function keys. The test sends them like other keys, so they run in order without waiting for the page.
const KEY_ACTIONS: Record<string, () => void> = {
  F7: pickEmoji,
  F8: () => copyAsFormattedText(copied.shift()!),
  F9: () => states.push([...readFieldState(), currentField().innerHTML]),
}
window.addEventListener(
  'keydown',
  (event) => {
    const deed = KEY_ACTIONS[event.key]
    if (!deed) return
    event.preventDefault()
    event.stopPropagation()
    deed()
  },
  true,
)

/** Returns the text of a message, without the bullets and numbers of its lists. */
function messageText(segments: readonly MessageSegment[]): string {
  let text = ''
  let isList = false
  for (const each of segments) {
    const wasList = isList
    isList = 'children' in each
    if (text && (isList || wasList)) text += '\n'
    text +=
      'children' in each
        ? each.children.map(({ children }) => messageText(children).replace(/\n$/, '')).join('\n')
        : each.t
  }
  return text
}

const page = {
  open: openField,
  result: async () => ({ states, copied: await navigator.clipboard.readText() }),
  /** Undoes or redoes as much as possible and returns the resulting text. */
  all: (command: 'undo' | 'redo') => {
    while (document.queryCommandEnabled(command)) document.execCommand(command)
    return readFieldState()[0]
  },
  given: () => given,
  /** Returns the comment that was sent, and the text that the field shows when it is opened again for editing. */
  sent: () => {
    const now = sent
    if (!now) return null
    renderField(commentField(now))
    return {
      message: now.message,
      lines: mentionsToCharacters(messageText(segmentsOf(now))),
      again: mentionsToCharacters(readFieldState()[0]),
      called: now.mentions,
      calledAgain: segmentsToCommentContent(readSegments(currentField()), true).mentions,
    }
  },
}
export type WrittenPage = typeof page
Object.assign(window, { written: page })
