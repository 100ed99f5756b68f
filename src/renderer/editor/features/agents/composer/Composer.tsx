import {
  type ClipboardEvent,
  type KeyboardEvent,
  type MouseEventHandler,
  memo,
  type ReactNode,
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import { translatedMemberRole } from '../../../../../shared/agents/member-texts.ts'
import {
  cx,
  Icon,
  ignoreDoubleClick,
  Spinner,
  suggestionKeyAction,
  tooltipProps,
  useT,
} from '../../../../design/index.ts'
import { useSkills } from '../../../../settings/agents/skills/skills-list.ts'
import { agentsOf } from '../../../agents/index.ts'
import {
  ALL_BUT_GEOMETRY,
  useDocumentVersion,
  useEditor,
  useEngineSelection,
  useStoreSlice,
  useUi,
} from '../../../controller/hooks.ts'
import { AttachmentChip, ContextChips } from '../chat/chips.tsx'
import { agentSettingsOf } from '../settings/service.ts'
import { AttachMenu } from './AttachMenu.tsx'
import { filterByName, findPrefixedWord, insertPrefixedName } from './complete-word.ts'
import { type Draft, draftsOf } from './drafts.ts'
import { useKeepFocusOnClick } from './keep-focus.ts'
import { ModelPicker } from './ModelPicker.tsx'
import { SocialAgentMenu } from './SocialAgentMenu.tsx'
import { UsagePie } from './UsagePie.tsx'
import './composer.css'

const MAX_SUGGESTIONS = 8
const SUGGESTIONS_ID = 'agent-picks'

interface ComposerProps {
  /** Id of the chat, or null if the next message starts a new one. */
  chatId: string | null
  running: boolean
  /** Whether the chat already has messages. */
  isBegun?: boolean
}

/**
 * The text field for messages to agents, with its attachments and menus. It isn't rendered again while an answer is
 * being received.
 */
export const Composer = memo(function Composer({ chatId, running, isBegun = false }: ComposerProps) {
  const t = useT()
  const ed = useEditor()
  const agents = agentsOf(ed)
  const drafts = draftsOf(ed)
  const id = agents.draftChatId
  const draft = useSyncExternalStore(drafts.subscribe, () => drafts.getDraft(id))
  const { text, files, problems, adding } = draft
  const change = useCallback((patch: Partial<Draft>) => drafts.updateDraft(id, patch), [drafts, id])

  const field = useRef<HTMLTextAreaElement>(null)
  useKeepFocusOnClick(field)
  const [caret, setCaret] = useState(0)
  const next = useRef<number | null>(null)
  useLayoutEffect(() => {
    if (next.current === null || !field.current) return
    field.current.focus({ preventScroll: true })
    field.current.setSelectionRange(next.current, next.current)
    next.current = null
  })
  const focus = () => field.current?.focus({ preventScroll: true })
  const writeOn = () => {
    // don't take the focus from the canvas or another text field: this would end a drag on the canvas
    if (!document.activeElement?.matches('canvas, input, textarea, [contenteditable]')) focus()
  }
  const write = (edited: { text: string; caret: number }) => {
    next.current = edited.caret
    setCaret(edited.caret)
    change({ text: edited.text })
  }
  useInsertProvidedText(text, write)
  useEffect(() => {
    if (drafts.focusNextField) writeOn()
    drafts.focusNextField = false
  }, [drafts, chatId])

  // ------------------------------------------------------------ suggestions after "/" and "@"
  const skills = useSkills().list.filter(({ enabled }) => enabled)
  const [at, setAt] = useState(0)
  const [closedAt, setClosedAt] = useState<string | null>(null)
  const isClosed = closedAt === text
  const slash = isClosed ? null : findPrefixedWord(text, caret, '/')
  const mention = isClosed ? null : findPrefixedWord(text, caret, '@')
  const team = () =>
    agentSettingsOf(ed)
      .team()
      .filter(({ enabled }) => enabled)
  const found: Suggestion[] = slash
    ? filterByName(skills, slash.query, ({ name }) => name).map(({ name, description }) => ({
        name,
        about: description,
        take: () => write(insertPrefixedName(text, slash, '/', name)),
      }))
    : mention
      ? filterByName(team(), mention.query, (member) => member.id).map((member) => ({
          name: member.id,
          about: translatedMemberRole(member),
          take: () => write(insertPrefixedName(text, mention, '@', member.id)),
        }))
      : []
  const picks = found.slice(0, MAX_SUGGESTIONS)
  const take = (pick: Suggestion | undefined) => {
    pick?.take()
    setAt(0)
  }

  // ------------------------------------------------------------ attached layers and files
  const { context, remove } = useContextItems()
  const add = (job: ReturnType<typeof agents.pickAttachments>) => void drafts.attachFiles(id, job)
  const [isOver, setOver] = useState(false)
  const onPaste = (event: ClipboardEvent) => {
    const { files: given, types } = event.clipboardData
    // office programs copy a text together with an image of it; paste only the text
    if (
      given.length === 0 ||
      (types.includes('text/html') && event.clipboardData.getData('text/plain').trim())
    )
      return
    event.preventDefault()
    add(agents.attachFromClipboard(Array.from(given)))
  }
  const plus = (picked: string) => {
    const [kind, name = ''] = picked.split(/:(.*)/s)
    if (kind === 'files') add(agents.pickAttachments().finally(writeOn))
    else if (kind === 'skill') write(insertPrefixedName(text, slash, '/', name))
    else if (kind === 'connector') agents.toggleConnector(chatId, name)
    else if (kind?.startsWith('manage-')) agents.openSetting(`section:${kind.slice('manage-'.length)}`)
    else agents.openSetting(picked)
  }

  // ------------------------------------------------------------ sending a message
  const providersLoading = useStoreSlice(agents.state, (state) => state.providersLoading)
  useStoreSlice(agents.state, (state) => state.providers)
  useStoreSlice(agents.state, (state) => state.settings)
  const provider = agents.activeProvider()
  const [hint, setHint] = useState('')
  const why = running
    ? t('The answer goes first. Your message stays here.')
    : adding > 0
      ? t('Adding files…')
      : provider
        ? ''
        : providersLoading
          ? t('Looking for agents…')
          : t('Set up an agent to send messages.')
  /**
   * A message that the user tried to send while agents or attachments were still loading. It is sent as soon as they
   * are ready, unless the user has changed the text.
   */
  const early = useRef<{ id: string; text: string } | null>(null)
  const isSoon = !running && (adding > 0 || (!provider && providersLoading))
  const send = () => {
    if (!text.trim()) return
    early.current = isSoon ? { id, text } : null
    if (why) return setHint(why)
    const layers = context.map((item) => item.id)
    void drafts.clearWhileSending(id, agents.send(text, layers, files))
    drafts.focusNextField = true
    writeOn()
    setCaret(0)
  }
  useEffect(() => {
    setHint('')
    if (isSoon) return
    if (early.current?.id === id && early.current.text === text && problems.length === 0) send()
    early.current = null
  }, [why])

  const onKeyDown = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    event.stopPropagation()
    if (event.nativeEvent.isComposing) return
    const pick = suggestionKeyAction(event.key, picks.length, at)
    if (pick !== null) {
      event.preventDefault()
      if (pick === 'take') take(picks[Math.min(at, picks.length - 1)])
      else setAt(pick)
    } else if (event.key === 'Escape') {
      event.preventDefault()
      if (picks.length > 0) setClosedAt(text)
      else ed.focusCanvas()
    } else if (event.key === 'Enter' && !event.shiftKey) {
      event.preventDefault()
      send()
    }
  }
  const isSocial = useUi((ui) => ui.mode === 'social') && agents.studio.canManage
  const shownHint = hint || (!provider && !providersLoading ? why : '')
  return (
    <div
      className={cx('agent-composer', isOver && 'is-over')}
      // a click anywhere except on menus focuses the text field; otherwise, what the user types after clicking Send
      // would go to the canvas
      onMouseDown={(event) => {
        const target = event.target as Element
        // menus and enlarged images are rendered outside of this element, but React passes their events on to it
        const isOther = !event.currentTarget.contains(target)
        if (isOther || target.closest('button:not(.agent-send), textarea, li')) return
        event.preventDefault()
        focus()
      }}
      // when a menu closes, it moves the focus to its button; move the focus back to the text field, so that the user
      // can go on typing
      onFocus={({ currentTarget, target, relatedTarget }) => {
        if (currentTarget.contains(target) && relatedTarget?.closest('[data-ds="Menu"]')) focus()
      }}
      onDragOver={(event) => {
        if (!event.dataTransfer.types.includes('Files')) return
        event.preventDefault()
        event.stopPropagation()
        setOver(true)
      }}
      onDragLeave={() => setOver(false)}
      onDrop={(event) => {
        setOver(false)
        if (event.dataTransfer.files.length === 0) return
        event.preventDefault()
        event.stopPropagation()
        add(agents.attachFiles(Array.from(event.dataTransfer.files)))
      }}
    >
      {picks.length > 0 && <SuggestionList picks={picks} at={Math.min(at, picks.length - 1)} onTake={take} />}
      <ContextChips context={context} onRemove={remove} />
      {files.length + adding > 0 && (
        <div className="agent-chips">
          {files.map((file) => (
            <AttachmentChip
              key={file.id}
              file={file}
              onRemove={() => {
                change({ files: files.filter((one) => one !== file) })
                agents.deleteAttachment(file)
              }}
            />
          ))}
          {adding > 0 && <Spinner label={t('Adding files…')} />}
        </div>
      )}
      <textarea
        ref={field}
        data-focus-home=""
        rows={2}
        aria-label={t('Message')}
        placeholder={isBegun ? t('Ask for changes…') : t('What should we design?')}
        aria-expanded={picks.length > 0}
        aria-controls={picks.length > 0 ? SUGGESTIONS_ID : undefined}
        aria-activedescendant={
          picks.length > 0 ? `${SUGGESTIONS_ID}-${Math.min(at, picks.length - 1)}` : undefined
        }
        value={text}
        onChange={(event) => {
          setCaret(event.target.selectionStart)
          setHint('')
          change({ text: event.target.value })
        }}
        onSelect={(event) => setCaret(event.currentTarget.selectionStart)}
        onKeyDown={onKeyDown}
        onKeyUp={(event) => event.stopPropagation()}
        onPaste={onPaste}
      />
      {[...problems, ...(shownHint ? [shownHint] : [])].map((line) => (
        <p key={line} className="agent-hint" role="status">
          {line}
        </p>
      ))}
      <div className="agent-tools">
        <AttachMenu chatId={chatId} skills={skills} onPick={plus} />
        {provider &&
          (isSocial ? <SocialAgentMenu provider={provider} /> : <ModelPicker provider={provider} />)}
        <span className="agent-gap" />
        {provider && <UsagePie provider={provider} />}
        {running ? (
          <SendButton label={t('Stop')} onClick={ignoreDoubleClick(() => agents.stop())}>
            <i />
          </SendButton>
        ) : (
          <SendButton label={t('Send')} why={why} disabled={!text.trim() || why !== ''} onClick={send}>
            <Icon name="24.arrow.up" />
          </SendButton>
        )}
      </div>
    </div>
  )
})

interface SendButtonProps {
  label: string
  why?: string
  disabled?: boolean
  onClick: MouseEventHandler
  children: ReactNode
}

const SendButton = ({ label, why, disabled = false, onClick, children }: SendButtonProps) => (
  <button
    type="button"
    className="agent-send"
    aria-label={label}
    aria-disabled={disabled}
    onClick={onClick}
    {...tooltipProps(why || label)}
  >
    {children}
  </button>
)

interface Suggestion {
  name: string
  about: string
  take: () => void
}

/** The list of suggestions for the word that is being typed. The focus stays in the text field. */
function SuggestionList({
  picks,
  at,
  onTake,
}: {
  picks: readonly Suggestion[]
  at: number
  onTake: (pick: Suggestion) => void
}) {
  const t = useT()
  return (
    <ul id={SUGGESTIONS_ID} className="agent-picks" role="listbox" aria-label={t('Suggestions')}>
      {picks.map((pick, i) => (
        <li
          key={pick.name}
          id={`${SUGGESTIONS_ID}-${i}`}
          role="option"
          aria-selected={i === at}
          onPointerDown={(event) => {
            event.preventDefault()
            onTake(pick)
          }}
        >
          <span>{pick.name}</span>
          <small>{pick.about}</small>
        </li>
      ))}
    </ul>
  )
}

/**
 * Returns the selected layers that are sent with the message, and a function to leave out a layer. When the selection
 * changes, the layer is no longer left out.
 */
function useContextItems() {
  const ed = useEditor()
  const selection = useEngineSelection(ed.store)
  const [without, setWithout] = useState<{ selection: unknown; ids: readonly string[] }>({
    selection,
    ids: [],
  })
  const left = without.selection === selection ? without.ids : []
  // reads the layers again when their names may have changed
  const version = useDocumentVersion(ALL_BUT_GEOMETRY)
  const context = useMemo(
    () => agentsOf(ed).contextItemsOf(selection.refs.filter((ref) => !left.includes(ref))),
    [ed, selection, left.join(), version],
  )
  return { context, remove: (id: string) => setWithout({ selection, ids: [...left, id] }) }
}

/** Inserts text that other features provide for a message, below what the user has already written. */
function useInsertProvidedText(text: string, setText: (edited: { text: string; caret: number }) => void) {
  const { ui } = useEditor()
  const given = useUi((now) => now.socialDraft)
  useEffect(() => {
    if (given === null || given === undefined) return
    ui.set({ socialDraft: null })
    const before = text.trim() && given ? `${text.trimEnd()}\n` : text
    setText({ text: before + given, caret: before.length + given.length })
  }, [given])
}
