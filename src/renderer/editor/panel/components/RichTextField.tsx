/*
 * Edits Markdown as formatted text in a `contentEditable` element. The DOM holds the text while
 * the user edits: `value` is converted to HTML on the way in, and a flush converts the HTML back
 * to Markdown and commits it if it was edited and differs. The flush runs when the field loses
 * focus, except while a link address is being typed, and the owner can call it through `flushRef`.
 * Buttons, shortcuts and pasting all change the text through browser editing commands, which act
 * on the current selection, so focus and selection must be right before each command.
 */
import {
  type ClipboardEvent,
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { escapeHtml } from '../../../../shared/html.ts'
import {
  type IconName,
  IS_MAC,
  TextInput,
  ToggleIconButton,
  toggleListKeepingCaret,
  useT,
} from '../../../design/index.ts'
import { htmlToMarkdown, inlineMarkdownToHtml, markdownToHtml, toSafeUrl } from './markdown.ts'
import { formatsAtCaret, type TextFormat } from './text-formats.ts'

interface Props {
  /** The text as Markdown. */
  value: string
  label: string
  placeholder: string
  /**
   * The field stores a function here that commits unsaved changes. Call it before closing the popover that contains the
   * field.
   */
  flushRef: RefObject<(() => void) | null>
  onCommit: (markdown: string) => void
}

/**
 * `mark` is both the format that a button applies and the key that is looked up in `marks` to show
 * it as pressed. The labels are translated when the toolbar renders.
 */
const FORMAT_BUTTONS: readonly { mark: TextFormat; icon: IconName; label: string }[] = [
  { mark: 'bold', icon: '24.bold', label: 'Bold' },
  { mark: 'italic', icon: '24.italic', label: 'Italic' },
  { mark: 'strike', icon: '24.strikethrough', label: 'Strikethrough' },
  { mark: 'h1', icon: '24.text', label: 'Heading' },
  { mark: 'ul', icon: '24.list.bullet', label: 'Bulleted list' },
  { mark: 'code', icon: '24.code', label: 'Code' },
  { mark: 'link', icon: '24.link', label: 'Link' },
]

/**
 * Shortcut letters, used with Command on a Mac and Ctrl elsewhere.
 */
const MARK_KEYS: Readonly<Record<string, TextFormat>> = { b: 'bold', i: 'italic', k: 'link' }

/**
 * Unlike a direct change to the DOM, an editing command can be undone with the browser's own undo
 * and fires an `input` event, which leads to `markEdited`.
 */
const runEditingCommand = (command: string, value?: string) => document.execCommand(command, false, value)

/**
 * Bold, italic, strikethrough and lists are toggled by the command itself, so only the heading
 * needs `isActive`. A link is only ever removed here, because `applyFormat` handles adding one.
 */
function toggleFormat(field: Element, format: TextFormat, isActive: boolean) {
  switch (format) {
    case 'bold':
    case 'italic':
      return runEditingCommand(format)
    case 'strike':
      return runEditingCommand('strikeThrough')
    case 'h1':
      // Turning a heading off makes it a `div`, the same element that the field sets as its
      // paragraph separator on focus.
      return runEditingCommand('formatBlock', isActive ? 'div' : 'h1')
    case 'ul':
      return toggleListKeepingCaret(field, 'insertUnorderedList')
    case 'link':
      return runEditingCommand('unlink')
    case 'code':
      // There is no editing command for inline code, so the selection is replaced by its plain
      // text inside a `code` element. Escaping keeps a selected "<b>" visible as text instead of
      // turning it into a tag.
      return runEditingCommand('insertHTML', `<code>${escapeHtml(String(document.getSelection()))}</code>`)
    default:
      return false
  }
}

/** Text field for a component's description. It shows formatted text and returns Markdown. */
export function RichTextField({ value, label, placeholder, flushRef, onCommit }: Props) {
  const t = useT()
  const content = useRef<HTMLDivElement>(null)
  const [marks, setMarks] = useState<ReadonlySet<TextFormat>>(new Set())
  const [empty, setEmpty] = useState(!value)
  /** The text range that will become a link, while the user types the link's URL. Otherwise null. */
  const [linking, setLinking] = useState<Range | null>(null)

  // The effect that creates `flush` doesn't run again when these props change. Reading them
  // through this ref gives `flush` the values of the latest render.
  const latest = useRef({ value, onCommit })
  latest.current = { value, onCommit }
  // The Markdown that the element's content stands for. It tells a value that came from this
  // field's own commit from one that was changed elsewhere.
  const shown = useRef<string | null>(null)
  useLayoutEffect(() => {
    const element = content.current
    // Replacing the content while the user is in the field would lose the caret, and doing so for
    // a value that is already shown would be needless.
    if (!element || shown.current === value || element.contains(document.activeElement)) return
    element.innerHTML = markdownToHtml(value)
    shown.current = value
    setEmpty(!value)
  }, [value])

  useEffect(() => {
    const element = content.current
    if (!element) return
    const flush = () => {
      // The conversion reads the live DOM, so text typed since the last render is included.
      const markdown = htmlToMarkdown(element)
      // commit only what the user edited: converting untouched Markdown could change its spelling
      if (!element.dataset.edited || markdown === latest.current.value) return
      // Cleared before committing, so that a second flush, such as one on blur followed by one on
      // closing, commits nothing more.
      delete element.dataset.edited
      // Set before the commit, so that the same Markdown coming back as `value` doesn't rebuild
      // the content.
      shown.current = markdown
      latest.current.onCommit(markdown)
    }
    flushRef.current = flush
    // The browser reports selection changes on the document. Following them keeps the pressed
    // buttons right when the caret moves without any edit.
    const follow = () => setMarks(formatsAtCaret(element))
    document.addEventListener('selectionchange', follow)
    return () => {
      flushRef.current = null
      document.removeEventListener('selectionchange', follow)
    }
  }, [flushRef])

  const markEdited = () => {
    const element = content.current
    if (!element) return
    element.dataset.edited = 'true'
    // A list item, heading or code block without text still counts as content, as the placeholder
    // would otherwise appear along with an empty bullet.
    setEmpty(!element.textContent && !element.querySelector('li, h1, pre'))
    setMarks(formatsAtCaret(element))
  }
  /** Converts pasted HTML to Markdown and back, so that only formatting that descriptions support is inserted. */
  const paste = (event: ClipboardEvent) => {
    event.preventDefault()
    // Empty if the clipboard has no HTML. Its plain text is then read as Markdown, without
    // trailing line breaks that would make one line look like several.
    const html = event.clipboardData.getData('text/html')
    const markdown = html
      ? htmlToMarkdown(new DOMParser().parseFromString(html, 'text/html').body)
      : event.clipboardData.getData('text/plain').trimEnd()
    // A single line goes in without a block around it, so that pasting in the middle of a sentence
    // doesn't split the paragraph. A list or heading marker needs the block form: "1. Milk"
    // matches the pattern, but "1.5 litres" doesn't, because no space follows the period.
    const isLine = !markdown.includes('\n') && !/^\s*([-*#]|\d+\.)\s/.test(markdown)
    runEditingCommand('insertHTML', isLine ? inlineMarkdownToHtml(markdown) : markdownToHtml(markdown))
  }
  const onKeyDown = (event: KeyboardEvent) => {
    // let Escape close the popover that contains the field
    if (event.key === 'Escape') return
    // Keeps keys typed in the field from triggering shortcuts handled by elements around it.
    event.stopPropagation()
    const mark = (IS_MAC ? event.metaKey : event.ctrlKey) && MARK_KEYS[event.key.toLowerCase()]
    if (!mark || event.altKey || event.shiftKey) return
    event.preventDefault()
    applyFormat(mark)
  }
  const applyFormat = (mark: TextFormat) => {
    const selection = document.getSelection()
    // Adding a link takes two steps, because the address has to be typed first. The range is
    // cloned since the selection moves to the address input meanwhile. With the caret already in a
    // link, the code goes on and removes that link.
    if (mark === 'link' && !marks.has('link')) {
      if (selection?.rangeCount && content.current?.contains(selection.anchorNode))
        setLinking(selection.getRangeAt(0).cloneRange())
      return
    }
    content.current?.focus()
    if (content.current) toggleFormat(content.current, mark, marks.has(mark))
  }
  // Second step of adding a link: puts the saved range back as the selection and applies the
  // address to it. An address that `toSafeUrl` turns down inserts nothing.
  const insertLink = (text: string) => {
    const target = toSafeUrl(text)
    const selection = document.getSelection()
    if (!target || !linking || !selection) return
    content.current?.focus()
    selection.removeAllRanges()
    selection.addRange(linking)
    // With only a caret there is no text to turn into a link, so the typed address is inserted as
    // the link's text too.
    if (linking.collapsed)
      runEditingCommand('insertHTML', `<a href="${escapeHtml(target)}">${escapeHtml(text.trim())}</a>`)
    else runEditingCommand('createLink', target)
  }
  return (
    <div className="rich-text">
      <div
        ref={content}
        role="textbox"
        aria-multiline
        aria-label={label}
        tabIndex={0}
        contentEditable
        suppressContentEditableWarning
        spellCheck={false}
        className="rich-text-content"
        data-placeholder={empty ? placeholder : undefined}
        onFocus={() => runEditingCommand('defaultParagraphSeparator', 'div')}
        onInput={markEdited}
        onPaste={paste}
        onDrop={(event) => event.preventDefault()}
        onKeyDown={onKeyDown}
        onKeyUp={(event) => event.stopPropagation()}
        onBlur={() => !linking && flushRef.current?.()}
      />
      {linking ? (
        <TextInput
          autoFocus
          label={t('Link address')}
          placeholder={t('Link address')}
          value=""
          onCommit={insertLink}
          onExit={() => setLinking(null)}
        />
      ) : (
        <div
          role="toolbar"
          aria-label={t('Formatting')}
          className="rich-text-tools"
          // pressing a button must not deselect the text that it formats
          onPointerDown={(event) => event.preventDefault()}
          onMouseDown={(event) => event.preventDefault()}
        >
          {FORMAT_BUTTONS.map(({ mark, icon, label: name }) => (
            <ToggleIconButton
              key={mark}
              icon={icon}
              label={t(name)}
              pressed={marks.has(mark)}
              onClick={() => applyFormat(mark)}
            />
          ))}
        </div>
      )}
    </div>
  )
}
