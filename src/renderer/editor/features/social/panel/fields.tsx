import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from 'react'
import { intlLocale, tp } from '../../../../../shared/i18n/index.ts'
import { type BrandFormat, captionReport, type SocialFormat } from '../../../../../shared/social/index.ts'
import { Button, cx, IconButton, tooltipProps, unlessDouble, useT } from '../../../../design/index.ts'
import { useEditor } from '../../../controller/hooks.ts'
import type { BoardPost } from '../../../social/board.ts'
import { canFixProblem, problemText } from '../../../social/checks/words.ts'
import { hasAgents } from '../../../social/menu.ts'
import { leaveProblems } from '../../../social/posts.ts'
import { editorWriter } from '../../../social/records.ts'
import { fixOrAsk } from '../board/ReviewPins.tsx'
import { useLeaving } from './commit.ts'

const number = (value: number) => value.toLocaleString(intlLocale())
const keepKeys = (event: KeyboardEvent) => event.stopPropagation()

function FieldLabel({ label, counter, over }: { label: string; counter?: string; over?: boolean }) {
  return (
    <div className="social-label">
      <span>{label}</span>
      {counter !== undefined && <small data-over={over ? '' : undefined}>{counter}</small>}
    </div>
  )
}

// ---------------------------------------------------------------- date and time

const two = (value: number) => String(value).padStart(2, '0')

/** As the field writes it, in the computer's time zone. */
function localDateTime(ms: number | null): string {
  if (ms === null) return ''
  const at = new Date(ms)
  const day = `${String(at.getFullYear()).padStart(4, '0')}-${two(at.getMonth() + 1)}-${two(at.getDate())}`
  return `${day}T${two(at.getHours())}:${two(at.getMinutes())}`
}

interface DateTimeInputProps {
  label: string
  value: number | null
  disabled: boolean
  onCommit: (ms: number | null) => void
}

/** Commits when it is left: on its way a year is 2, and a day nothing. */
export function DateTimeInput({ label, value, disabled, onCommit }: DateTimeInputProps) {
  const shown = localDateTime(value)
  const [draft, setDraft] = useState<string | null>(null)
  const commit = (text: string) => {
    if (text === shown) return
    const ms = new Date(text).getTime()
    if (!text) onCommit(null)
    else if (Number.isFinite(ms)) onCommit(ms)
  }
  const typed = useLeaving(commit)
  const leave = (input: HTMLInputElement) => {
    const text = typed.current
    typed.current = null
    setDraft(null)
    // half a date reads as none: that clears nothing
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
      // else a year has six digits, and the time that is typed behind four of them goes into it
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
      onKeyUp={keepKeys}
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
  /** Commits in pauses too. Not for several posts at once: Escape couldn't give each its own text back. */
  inPauses?: boolean
  onCommit: (text: string) => void
  /** Every change of what is typed; null once the field is left. */
  onDraft?: (text: string | null) => void
}

/** Whoever pauses that long, in ms, has it written down: a crash takes no more than the last words. */
const PAUSE_MS = 1500

/** Commits when it is left; Escape takes back what was typed. */
export function CommitArea(props: CommitAreaProps) {
  const { label, value, rows, disabled, placeholder, inPauses, onCommit, onDraft = () => {} } = props
  const [draft, setDraft] = useState<string | null>(null)
  const commit = (text: string) => text !== value && onCommit(text)
  const typed = useLeaving(commit)
  /** What stood there first, and what the last pause left in its place. */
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
    // somebody else's words since then stay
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
      onKeyUp={keepKeys}
    />
  )
}

const limitsOf = (format: SocialFormat | BrandFormat | null): SocialFormat | null =>
  format && 'caption' in format ? format : null

interface CaptionProps {
  post: Pick<BoardPost['data'], 'caption' | 'hashtags'>
  format: SocialFormat | BrandFormat | null
  disabled: boolean
  placeholder?: string
  inPauses?: boolean
  onCommit: (caption: string) => void
}

export function Caption({ post, format, disabled, placeholder, inPauses, onCommit }: CaptionProps) {
  const t = useT()
  const [draft, setDraft] = useState<string | null>(null)
  const text = draft ?? post.caption
  const { count, max, fold, over } = captionReport(text, post.hashtags, limitsOf(format))
  const share = (part: number) => `${Math.min(100, (part / max) * 100)}%`
  return (
    <div className="social-field">
      <FieldLabel
        label={t('Caption')}
        counter={max > 0 ? `${number(count)} / ${number(max)}` : number(count)}
        over={over}
      />
      <CommitArea
        label={t('Caption')}
        value={post.caption}
        rows={4}
        disabled={disabled}
        placeholder={
          placeholder ?? (hasAgents() ? t('Write a caption, or ask the agent') : t('Write a caption'))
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

export function Hashtags({ hashtags, format, disabled, onChange }: HashtagsProps) {
  const t = useT()
  const [text, setText] = useState('')
  const add = (given: string) => {
    const tag = given.replace(/^[#\s]+/, '').trim()
    if (tag) onChange([...hashtags, tag])
  }
  const typed = useLeaving(add)
  const edit = (next: string) => {
    typed.current = next || null
    setText(next)
  }
  const commit = () => {
    add(typed.current ?? '')
    edit('')
  }
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    // with nothing typed Undo is for the tags
    if (!text && (event.ctrlKey || event.metaKey)) return
    event.stopPropagation()
    if (event.nativeEvent.isComposing) return
    const { key } = event
    if (key === 'Escape') {
      edit('')
      event.currentTarget.blur()
    } else if ([' ', 'Enter', ','].includes(key) || (key === '#' && /[^#]/.test(text))) {
      commit()
      // the next tag begins with this one
      if (key !== '#') event.preventDefault()
    } else if (key === 'Backspace' && !text && hashtags.length > 0) onChange(hashtags.slice(0, -1))
  }
  const most = limitsOf(format)?.caption.hashtags
  const n = hashtags.length
  return (
    <div className="social-field">
      <FieldLabel
        label={t('Hashtags')}
        counter={most ? `${number(n)} / ${number(most)}` : number(n)}
        over={!!most && n > most}
      />
      {/* a removed tag's button goes with it, and the next Backspace is for the other tags */}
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
            onKeyUp={keepKeys}
            onBlur={commit}
          />
        )}
      </div>
    </div>
  )
}

// ---------------------------------------------------------------- problems

export function Problems({ post, disabled }: { post: BoardPost; disabled: boolean }) {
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
            {(hasAgents() || canFixProblem(ed, post.id, problem.id)) && (
              <Button disabled={disabled} onClick={unlessDouble(() => fixOrAsk(ed, post, problem))}>
                {t('Fix')}
              </Button>
            )}
            <Button
              variant="ghost"
              disabled={disabled}
              onClick={() => leaveProblems(ed, editorWriter(ed), post.id, [problem.id])}
            >
              {t('Ignore')}
            </Button>
          </li>
        ))}
      </ul>
    </div>
  )
}

/** A caption over some other control. */
export const Field = ({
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
