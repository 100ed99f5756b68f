import {
  type ClipboardEvent,
  type KeyboardEvent,
  type ReactNode,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { flushSync } from 'react-dom'
import type { CommentAttachment, Mentionable } from '../../../../shared/comments/records.ts'
import { commentLength, MAX_COMMENT_LENGTH, plainTextOfSegments } from '../../../../shared/comments/text.ts'
import {
  Avatar,
  cx,
  IconButton,
  IS_MAC,
  showToast,
  suggestionKeyAction,
  TextInput,
  useT,
} from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { AttachmentThumb } from './Attachments.tsx'
import { uploadAttachments } from './attachments.ts'
import {
  collapseSelection,
  extendByWordUpToMention,
  fillField,
  focusAtEnd,
  moveCaretFromMention,
  textBeforeCaret,
} from './comment-field-caret.ts'
import {
  deleteSelectionBeforeComposition,
  dropText,
  forgetSelectionBeforeTyping,
  insertMention,
  insertNewLineOrEndList,
  insertText,
  pasteText,
  replaceSelectionIfBrowserCannot,
  restoreSelectionAfterUndo,
  toggleList,
} from './comment-field-edits.ts'
import {
  caretMoveForKey,
  type FormatCommand,
  formatCommandForKey,
  normalizeTypedLink,
  restoreMentions,
  segmentsToCommentContent,
  suggestMentions,
  typedMention,
} from './comment-field-rules.ts'
import { EmojiPicker } from './EmojiPicker.tsx'
import { useCommentsView } from './hooks.ts'
import { LogInToCommentNotice, useNeedsLogInToComment } from './LogInToCommentNotice.tsx'
import { createAttachmentHost } from './media.ts'
import { readSegments } from './segments.ts'
import { type CommentContent, segmentsOf } from './view.ts'

interface CommentFieldProps {
  label: string
  people: readonly Mentionable[]
  /** The initial text and attachments. */
  written?: CommentContent | undefined
  /** Whether files can be attached. */
  takesFiles?: boolean
  /** Whether an existing comment is edited. Its text then stays in the field after submitting. */
  edits?: boolean
  autoFocus?: boolean
  /**
   * The position of the comment on the canvas. When it changes, the field gets the focus again, so that the user can
   * continue writing.
   */
  place?: object | undefined
  /** Shown before the field, for example the user's avatar. */
  lead?: ReactNode
  onChange?: (written: CommentContent) => void
  /**
   * Resolves when saving has succeeded or failed. After a failure, the caller creates the field again with the text.
   */
  onSubmit: (written: CommentContent) => Promise<unknown>
  onCancel: () => void
}

const isTextField = (element: Element | null) =>
  element instanceof HTMLElement && (element.isContentEditable || element.matches('input, textarea'))

const WORD_KEYS: Partial<Record<string, 'backward' | 'forward' | 'left' | 'right'>> = {
  Backspace: 'backward',
  Delete: 'forward',
  ArrowLeft: 'left',
  ArrowRight: 'right',
}

/** The field in which comments are written, with formatting, mentions and attachments. */
export function CommentField({
  label,
  people,
  written: initialContent,
  takesFiles: allowFiles = false,
  edits: isEditing = false,
  autoFocus = false,
  place,
  lead: leadingContent,
  onChange,
  onSubmit,
  onCancel,
}: CommentFieldProps) {
  const t = useT()
  const ed = useEditor()
  const field = useRef<HTMLDivElement>(null)
  const picked = useRef<HTMLInputElement>(null)
  const smile = useRef<HTMLSpanElement>(null)
  const lastRange = useRef<Range | null>(null)
  /** Whether text selected in this field is being dragged. */
  const isDragging = useRef(false)
  const [text, setText] = useState(initialContent?.message ?? '')
  const [files, setFiles] = useState<readonly CommentAttachment[]>(initialContent?.attachments ?? [])
  /** The number of comments submitted so far. After each one, the field is replaced with a new one. */
  const [round, setRound] = useState(0)
  const [isBusy, setBusy] = useState(false)
  const [isAdding, setAdding] = useState(false)
  const [query, setQuery] = useState<string | null>(null)
  const [at, setAt] = useState(0)
  const [link, setLink] = useState<{ range: Range; address: string } | null>(null)
  const [emoji, setEmoji] = useState(false)
  const me = useCommentsView().data?.me.id
  const peopleFor = (typed: string | null) => (typed === null ? [] : suggestMentions(typed, people, me))
  const found = peopleFor(query)
  const isOver = commentLength(text) > MAX_COMMENT_LENGTH
  const isEmpty = !text.trim() && files.length === 0
  const needsLogIn = useNeedsLogInToComment()
  const isHeld = isEmpty || isBusy || isOver || isAdding || needsLogIn
  const images = allowFiles ? ed.source.images : null

  useLayoutEffect(() => {
    const element = field.current
    if (!element) return
    if (initialContent)
      fillField(element, restoreMentions(segmentsOf(initialContent), people, initialContent.mentions))
    // If the field reappears with unsent text, don't take the focus from a field in which the user is typing.
    if (!autoFocus || (!isEditing && initialContent && isTextField(document.activeElement))) return
    focusAtEnd(element)
    // Run this only once, because `initialContent` only matters when the field is created.
  }, [])

  const now = (attachments: readonly CommentAttachment[] = files): CommentContent => ({
    ...segmentsToCommentContent(readSegments(field.current!), true),
    ...(attachments.length > 0 && { attachments: [...attachments] }),
  })
  const refresh = () => {
    const element = field.current
    if (!element) return
    setText(plainTextOfSegments(readSegments(element)))
    onChange?.(now())
  }
  /** Remembers the position of the caret. Returns false if the caret isn't in this field. */
  const noteCaret = () => {
    const selection = getSelection()
    if (!selection?.anchorNode || !field.current?.contains(selection.anchorNode)) return false
    lastRange.current = selection.getRangeAt(0)
    return true
  }
  const queryAtCaret = () => {
    const before = field.current && textBeforeCaret(field.current)
    return before === null ? null : typedMention(before)
  }
  useEffect(() => {
    const follow = () => setQuery(noteCaret() ? queryAtCaret() : null)
    document.addEventListener('selectionchange', follow)
    return () => document.removeEventListener('selectionchange', follow)
  }, [])
  useEffect(() => setAt(0), [query])
  useEffect(() => {
    const element = field.current!
    const write = (event: InputEvent) => {
      if (!event.inputType.startsWith('history')) forgetSelectionBeforeTyping(element)
      const isDeleted = event.inputType.startsWith('delete')
      if (getSelection()?.isCollapsed || !(isDeleted || event.inputType === 'insertText')) return
      if (replaceSelectionIfBrowserCannot(element, event.data ?? '')) event.preventDefault()
    }
    element.addEventListener('beforeinput', write)
    return () => element.removeEventListener('beforeinput', write)
  }, [round])

  const back = () => {
    const element = field.current
    if (!element || element.contains(document.activeElement)) return
    focusAtEnd(element)
    if (!lastRange.current || !element.contains(lastRange.current.startContainer)) return
    const selection = getSelection()
    selection?.removeAllRanges()
    selection?.addRange(lastRange.current)
  }
  const placed = useRef(place)
  useEffect(() => {
    if (placed.current !== place) back()
    placed.current = place
  }, [place])
  // When the emoji list closes, return the focus to the field, so that Enter sends the comment again.
  useEffect(() => (emoji ? back : undefined), [emoji])
  const insert = (piece: string) => {
    back()
    insertText(field.current!, piece)
    refresh()
  }
  const mention = (person: Mentionable) => {
    const typed = queryAtCaret()
    if (typed === null) return
    insertMention(field.current!, person, typed.length + 1)
    setQuery(null)
    refresh()
  }
  const format = (command: FormatCommand) => {
    const selection = getSelection()
    if (command !== 'link') {
      if (command === 'insertOrderedList' || command === 'insertUnorderedList')
        toggleList(field.current!, command)
      else document.execCommand(command)
      return refresh()
    }
    if (selection && !selection.isCollapsed) setLink({ range: selection.getRangeAt(0), address: '' })
  }
  const applyLink = () => {
    const address = link && normalizeTypedLink(link.address)
    setLink(null)
    if (!link) return
    field.current?.focus({ preventScroll: true })
    const selection = getSelection()
    selection?.removeAllRanges()
    selection?.addRange(link.range)
    if (address) document.execCommand('createLink', false, address)
    refresh()
  }
  const add = async (given: readonly File[]) => {
    if (given.length === 0) return
    if (!images) return void showToast({ message: t("Files can't be added to this comment") })
    setAdding(true)
    const added = await uploadAttachments(createAttachmentHost(images), files, given)
    setAdding(false)
    const all = [...files, ...added]
    setFiles(all)
    if (field.current) onChange?.(now(all))
  }
  const submit = async () => {
    if (!field.current || isHeld) return
    // Replies are sent one after another, and the user can write the next one in the meantime. Only an edited comment
    // blocks its field until it is saved.
    setBusy(isEditing)
    const sent = now()
    // Empty the field before the comment is saved, so that the user can write the next one.
    if (!isEditing) {
      const isWriting = field.current === document.activeElement
      // Create a new field. In the old one, undo would bring back the sent text.
      flushSync(() => {
        setRound(round + 1)
        setFiles([])
        setText('')
      })
      if (isWriting) field.current?.focus({ preventScroll: true })
    }
    await onSubmit(sent)
    setBusy(false)
  }

  const onKeyDown = (event: KeyboardEvent) => {
    event.stopPropagation()
    if (event.nativeEvent.isComposing) return
    const { key } = event
    // Browsers report a moved caret with a delay, so `found` may be outdated if the user types fast.
    const named = peopleFor(queryAtCaret())
    const pick = event.shiftKey ? null : suggestionKeyAction(key, named.length, at)
    if (pick !== null) {
      event.preventDefault()
      if (pick === 'take') mention(named[Math.min(at, named.length - 1)]!)
      else setAt(pick)
      return
    }
    const word = (IS_MAC ? event.altKey : event.ctrlKey) ? WORD_KEYS[key] : undefined
    if (word) {
      const isMove = key.startsWith('Arrow')
      if (isMove && !event.shiftKey) collapseSelection()
      if ((isMove || getSelection()?.isCollapsed) && extendByWordUpToMention(field.current!, word)) {
        event.preventDefault()
        if (!isMove) document.execCommand('delete')
        else if (!event.shiftKey) collapseSelection()
        return
      }
    }
    const move = caretMoveForKey(event.nativeEvent, IS_MAC)
    if (move && moveCaretFromMention(move, event.shiftKey)) return event.preventDefault()
    const command = formatCommandForKey(event.nativeEvent, IS_MAC)
    if (command) {
      event.preventDefault()
      return format(command)
    }
    if (key === 'Enter') {
      event.preventDefault()
      if (!event.shiftKey) return void submit()
      insertNewLineOrEndList(field.current!)
      refresh()
    } else if (key === 'Escape') {
      event.preventDefault()
      onCancel()
    }
  }
  const onPaste = (event: ClipboardEvent) => {
    event.preventDefault()
    event.stopPropagation()
    const given = Array.from(event.clipboardData.files)
    const words = event.clipboardData.getData('text/plain')
    // Some programs copy an image of the text along with it. If files can't be attached, paste the text.
    if (given.length > 0 && (images || !words)) return void add(given)
    pasteText(field.current!, words)
    refresh()
  }
  return (
    <div className="comment-composer" data-empty={isEmpty ? '' : undefined}>
      {leadingContent}
      <div className="comment-box">
        {needsLogIn && <LogInToCommentNotice />}
        <div
          key={round}
          ref={field}
          className={cx('comment-field', isOver && 'is-over')}
          contentEditable
          suppressContentEditableWarning
          role="textbox"
          tabIndex={0}
          aria-multiline
          aria-label={label}
          data-placeholder={label}
          data-blank={text === '' ? '' : undefined}
          spellCheck
          onInput={({ nativeEvent, currentTarget }) => {
            restoreSelectionAfterUndo(currentTarget, (nativeEvent as InputEvent).inputType)
            refresh()
          }}
          onCompositionStart={({ currentTarget }) => deleteSelectionBeforeComposition(currentTarget)}
          // Browsers report a moved caret with a delay, so remember its position before the field loses the focus.
          onBlur={noteCaret}
          onKeyDown={onKeyDown}
          onKeyUp={(event) => event.stopPropagation()}
          onPaste={onPaste}
          onDragStart={() => {
            isDragging.current = true
          }}
          onDragEnd={() => {
            isDragging.current = false
          }}
          onDrop={(event) => {
            event.preventDefault()
            const { files: dropped } = event.dataTransfer
            if (dropped.length > 0) return void add(Array.from(dropped))
            const text = event.dataTransfer.getData('text/plain')
            const isCopied = IS_MAC ? event.altKey : event.ctrlKey
            if (text) dropText(event.currentTarget, event, isDragging.current ? { isCopied } : { text })
            // If the dragged text was removed from its old position, the browser doesn't report the end of the drag.
            isDragging.current = false
            refresh()
          }}
        />
        {files.length > 0 && images && (
          <div className="comment-files">
            {files.map((file) => (
              <AttachmentThumb
                key={file.id}
                images={images}
                file={file}
                size={48}
                onRemove={() => {
                  const left = files.filter((each) => each !== file)
                  setFiles(left)
                  onChange?.(now(left))
                }}
              />
            ))}
          </div>
        )}
        {link && (
          <div className="comment-link">
            <TextInput
              label={t('Link')}
              placeholder={t('Paste or type a link')}
              autoFocus
              value={link.address}
              onChange={(address) => setLink({ ...link, address })}
              onExit={(reason) => {
                if (reason === 'enter') applyLink()
                else setLink(null)
                if (reason === 'escape') back()
              }}
            />
          </div>
        )}
        {found.length > 0 && (
          <ul className="comment-people" role="listbox" aria-label={t('People')}>
            {found.map((person, i) => (
              <li
                key={person.id}
                role="option"
                aria-selected={i === at}
                onPointerDown={(event) => {
                  event.preventDefault()
                  mention(person)
                }}
              >
                <Avatar name={person.name} size={20} />
                <span>{person.name}</span>
                <small>{person.email}</small>
              </li>
            ))}
          </ul>
        )}
        {/* Pressing a button doesn't move the focus, so the caret stays where it is. */}
        <div className="comment-tools" onMouseDown={(event) => event.preventDefault()}>
          <span ref={smile}>
            <IconButton icon="24.smile" label={t('Add emoji')} onClick={() => setEmoji(!emoji)} />
          </span>
          {people.length > 0 && (
            <IconButton
              icon="24.at"
              label={t('Mention somebody')}
              onClick={() =>
                insert(/(^|\s)$/.test((field.current && textBeforeCaret(field.current)) ?? '') ? '@' : ' @')
              }
            />
          )}
          {images && (
            <IconButton icon="24.attach" label={t('Add files')} onClick={() => picked.current?.click()} />
          )}
          <span className="comment-gap" />
          {isOver && <small className="comment-over">{MAX_COMMENT_LENGTH - commentLength(text)}</small>}
          <button
            type="button"
            className="comment-send"
            aria-label={t('Send')}
            disabled={isHeld}
            onClick={() => void submit()}
          >
            <SendArrow />
          </button>
        </div>
        {images && (
          <input
            ref={picked}
            type="file"
            hidden
            multiple
            accept="image/png,image/jpeg,image/gif,image/webp,video/*"
            onChange={(event) => {
              void add(Array.from(event.target.files ?? []))
              event.target.value = ''
            }}
          />
        )}
      </div>
      {emoji && (
        <EmojiPicker
          anchor={smile.current}
          onPick={(one) => {
            insert(one)
            setEmoji(false)
          }}
          onClose={() => setEmoji(false)}
        />
      )}
    </div>
  )
}

const SendArrow = () => (
  <svg
    width="16"
    height="16"
    viewBox="0 0 16 16"
    fill="none"
    stroke="currentColor"
    strokeWidth="1.5"
    aria-hidden
  >
    <path d="M8 13V3.5M4 7.5l4-4 4 4" strokeLinecap="round" strokeLinejoin="round" />
  </svg>
)
