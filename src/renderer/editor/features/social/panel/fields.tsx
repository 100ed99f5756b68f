import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from 'react'
import { intlLocale, tp } from '../../../../../shared/i18n/index.ts'
import { type BrandFormat, checkCaption, type SocialFormat } from '../../../../../shared/social/index.ts'
import { Button, cx, IconButton, ignoreDoubleClick, tooltipProps, useT } from '../../../../design/index.ts'
import { useEditor } from '../../../controller/hooks.ts'
import type { BoardPost } from '../../../social/board.ts'
import { canFixProblem, problemText } from '../../../social/checks/problem-texts.ts'
import { newStepRunner } from '../../../social/post-data.ts'
import { hasAgentsPanel } from '../../../social/post-menu.ts'
import { ignoreProblems } from '../../../social/posts.ts'
import { fixProblemOrRequestHelp } from '../board/PostBadgesOrProblemPins.tsx'
import { useUncommittedTextRef } from './post-writes.ts'

const formatNumber = (value: number) => value.toLocaleString(intlLocale())
const stopKeyEvent = (event: KeyboardEvent) => event.stopPropagation()

function FieldLabel({
  label,
  counter,
  over: isOverLimit,
}: {
  label: string
  counter?: string
  over?: boolean
}) {
  return (
    <div className="social-label">
      <span>{label}</span>
      {counter !== undefined && <small data-over={isOverLimit ? '' : undefined}>{counter}</small>}
    </div>
  )
}

// ---------------------------------------------------------------- date and time

const twoDigits = (value: number) => String(value).padStart(2, '0')

/** Converts a timestamp to the format of a `datetime-local` field, in the device's time zone. */
function toDateTimeInputValue(timestampMs: number | null): string {
  if (timestampMs === null) return ''
  const at = new Date(timestampMs)
  const day = `${String(at.getFullYear()).padStart(4, '0')}-${twoDigits(at.getMonth() + 1)}-${twoDigits(at.getDate())}`
  return `${day}T${twoDigits(at.getHours())}:${twoDigits(at.getMinutes())}`
}

interface DateTimeInputProps {
  label: string
  value: number | null
  disabled: boolean
  onCommit: (ms: number | null) => void
}

/**
 * A field for a date and time. Values can be valid before the user has finished typing, for example the year 2 as the
 * start of 2026. The field therefore only commits when it loses the focus.
 */
export function DateTimeInput({ label, value, disabled, onCommit }: DateTimeInputProps) {
  const shown = toDateTimeInputValue(value)
  const [draft, setDraft] = useState<string | null>(null)
  const commit = (text: string) => {
    if (text === shown) return
    const ms = new Date(text).getTime()
    if (!text) onCommit(null)
    else if (Number.isFinite(ms)) onCommit(ms)
  }
  const typed = useUncommittedTextRef(commit)
  const leave = (input: HTMLInputElement) => {
    const text = typed.current
    typed.current = null
    setDraft(null)
    // the value of an incomplete date is empty, which must not delete the stored date
    if (text !== null && !input.validity.badInput) commit(text)
  }
  return (
    <input
      type="datetime-local"
      className="ds-field social-date"
      data-empty={(draft ?? shown) ? undefined : ''}
      aria-label={label}
      disabled={disabled}
      value={draft ?? shown}
      // without a maximum, the year accepts six digits, and digits meant for the time would be added to it
      max="9999-12-31T23:59"
      onChange={({ currentTarget }) => {
        if (currentTarget.validity.badInput) return
        typed.current = currentTarget.value
        setDraft(currentTarget.value)
      }}
      onBlur={(event) => leave(event.currentTarget)}
      onKeyDown={(event) => {
        event.stopPropagation()
        if (event.key === 'Enter') event.currentTarget.blur()
      }}
      onKeyUp={stopKeyEvent}
    />
  )
}

// ---------------------------------------------------------------- text

interface CommitAreaProps {
  label: string
  value: string
  rows: number
  disabled: boolean
  placeholder?: string
  /**
   * Whether the text is also committed when the user stops typing for a moment. Don't use this for several posts,
   * because Escape couldn't restore their different texts.
   */
  inPauses?: boolean
  onCommit: (text: string) => void
  /** Called with the text after each change, and with null when the field loses the focus. */
  onDraft?: (text: string | null) => void
}

/** Pause in ms after which the typed text is committed, so that a crash only loses the last few words. */
const PAUSE_MS = 1500

/** A text area that commits when it loses the focus. Escape restores the previous text. */
export function DeferredCommitTextArea(props: CommitAreaProps) {
  const { label, value, rows, disabled, placeholder, inPauses, onCommit, onDraft = () => {} } = props
  const [draft, setDraft] = useState<string | null>(null)
  const commit = (text: string) => text !== value && onCommit(text)
  const typed = useUncommittedTextRef(commit)
  /** Set if text was committed during a pause: the text before the user started to type, and the committed one. */
  const paused = useRef<{ before: string; after: string } | null>(null)
  useEffect(() => {
    if (!inPauses || draft === null || draft === value) return
    const timer = setTimeout(() => {
      paused.current = { before: paused.current?.before ?? value, after: draft }
      onCommit(draft)
    }, PAUSE_MS)
    return () => clearTimeout(timer)
  }, [draft])
  const takeBack = () => {
    typed.current = null
    // only restore the previous text if no other user has changed it since then
    if (paused.current?.after === value) onCommit(paused.current.before)
  }
  const leave = () => {
    const text = typed.current
    typed.current = null
    paused.current = null
    setDraft(null)
    onDraft(null)
    if (text !== null) commit(text)
  }
  return (
    <textarea
      data-ds="TextArea"
      className="ds-text-area social-area"
      aria-label={label}
      rows={rows}
      disabled={disabled}
      placeholder={placeholder}
      value={draft ?? value}
      onChange={({ currentTarget }) => {
        typed.current = currentTarget.value
        setDraft(currentTarget.value)
        onDraft(currentTarget.value)
      }}
      onBlur={leave}
      onKeyDown={(event) => {
        event.stopPropagation()
        if (event.nativeEvent.isComposing) return
        if (event.key === 'Escape') {
          takeBack()
          event.currentTarget.blur()
        } else if (event.key === 'Enter' && (event.metaKey || event.ctrlKey)) event.currentTarget.blur()
      }}
      onKeyUp={stopKeyEvent}
    />
  )
}

const platformFormatOf = (format: SocialFormat | BrandFormat | null): SocialFormat | null =>
  format && 'caption' in format ? format : null

interface CaptionProps {
  post: Pick<BoardPost['data'], 'caption' | 'hashtags'>
  format: SocialFormat | BrandFormat | null
  disabled: boolean
  placeholder?: string
  inPauses?: boolean
  onCommit: (caption: string) => void
}

export function CaptionField({ post, format, disabled, placeholder, inPauses, onCommit }: CaptionProps) {
  const t = useT()
  const [draft, setDraft] = useState<string | null>(null)
  const text = draft ?? post.caption
  const { count, max, fold, over } = checkCaption(text, post.hashtags, platformFormatOf(format))
  const share = (part: number) => `${Math.min(100, (part / max) * 100)}%`
  return (
    <div className="social-field">
      <FieldLabel
        label={t('Caption')}
        counter={max > 0 ? `${formatNumber(count)} / ${formatNumber(max)}` : formatNumber(count)}
        over={over}
      />
      <DeferredCommitTextArea
        label={t('Caption')}
        value={post.caption}
        rows={4}
        disabled={disabled}
        placeholder={
          placeholder ?? (hasAgentsPanel() ? t('Write a caption, or ask the agent') : t('Write a caption'))
        }
        inPauses={inPauses}
        onCommit={onCommit}
        onDraft={setDraft}
      />
      {max > 0 && (
        <div className="social-meter" data-over={over ? '' : undefined}>
          <i style={{ width: share(count) }} />
          {fold !== null && (
            <b
              style={{ insetInlineStart: share(fold) }}
              {...tooltipProps(t('Feed shows {n} characters before “more”', { n: fold }))}
            />
          )}
        </div>
      )}
    </div>
  )
}

// ---------------------------------------------------------------- hashtags

interface HashtagsProps {
  hashtags: readonly string[]
  format: SocialFormat | BrandFormat | null
  disabled: boolean
  onChange: (hashtags: string[]) => void
}

export function HashtagsField({ hashtags, format, disabled, onChange }: HashtagsProps) {
  const t = useT()
  const [text, setText] = useState('')
  const add = (given: string) => {
    const tag = given.replace(/^[#\s]+/, '').trim()
    if (tag) onChange([...hashtags, tag])
  }
  const typed = useUncommittedTextRef(add)
  const edit = (next: string) => {
    typed.current = next || null
    setText(next)
  }
  const commit = () => {
    add(typed.current ?? '')
    edit('')
  }
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    // while the field is empty, shortcuts such as Undo apply to the document, and so to the hashtags
    if (!text && (event.ctrlKey || event.metaKey)) return
    event.stopPropagation()
    if (event.nativeEvent.isComposing) return
    const { key } = event
    if (key === 'Escape') {
      edit('')
      event.currentTarget.blur()
    } else if ([' ', 'Enter', ','].includes(key) || (key === '#' && /[^#]/.test(text))) {
      commit()
      // a typed "#" also starts the next hashtag, so it's kept as text
      if (key !== '#') event.preventDefault()
    } else if (key === 'Backspace' && !text && hashtags.length > 0) onChange(hashtags.slice(0, -1))
  }
  const most = platformFormatOf(format)?.caption.hashtags
  const n = hashtags.length
  return (
    <div className="social-field">
      <FieldLabel
        label={t('Hashtags')}
        counter={most ? `${formatNumber(n)} / ${formatNumber(most)}` : formatNumber(n)}
        over={!!most && n > most}
      />
      {/* when a hashtag is removed, the focus moves from its button to the field */}
      <div className="social-tags" data-holds-focus="" data-disabled={disabled ? '' : undefined}>
        {hashtags.map((tag, i) => (
          <span key={tag} className="social-tag">
            #{tag}
            {!disabled && (
              <IconButton
                icon="24.close.small"
                label={t('Remove {tag}', { tag: `#${tag}` })}
                tooltip={false}
                onClick={() => onChange(hashtags.filter((_, at) => at !== i))}
              />
            )}
          </span>
        ))}
        {!disabled && (
          <input
            data-focus-home=""
            data-resting={text ? undefined : ''}
            aria-label={t('Add hashtag')}
            placeholder={n ? undefined : t('#hashtag')}
            spellCheck={false}
            value={text}
            onChange={(event) => edit(event.target.value)}
            onKeyDown={onKeyDown}
            onKeyUp={stopKeyEvent}
            onBlur={commit}
          />
        )}
      </div>
    </div>
  )
}

// ---------------------------------------------------------------- problems

export function ProblemList({ post, disabled }: { post: BoardPost; disabled: boolean }) {
  const t = useT()
  const ed = useEditor()
  const { problems } = post.data
  return (
    <div className="social-field">
      <FieldLabel label={tp(problems.length, '{n} problem', '{n} problems')} />
      <ul className="social-problems">
        {problems.map((problem) => (
          <li key={problem.id}>
            <p>{problemText(problem)}</p>
            {(hasAgentsPanel() || canFixProblem(ed, post.id, problem.id)) && (
              <Button
                disabled={disabled}
                onClick={ignoreDoubleClick(() => fixProblemOrRequestHelp(ed, post, problem))}
              >
                {t('Fix')}
              </Button>
            )}
            <Button
              variant="ghost"
              disabled={disabled}
              onClick={() => ignoreProblems(ed, newStepRunner(ed), post.id, [problem.id])}
            >
              {t('Ignore')}
            </Button>
          </li>
        ))}
      </ul>
    </div>
  )
}

/** A label above a control. */
export const LabelledField = ({
  label,
  children,
  className,
}: {
  label: string
  children: ReactNode
  className?: string
}) => (
  <div className={cx('social-field', className)}>
    <FieldLabel label={label} />
    {children}
  </div>
)
