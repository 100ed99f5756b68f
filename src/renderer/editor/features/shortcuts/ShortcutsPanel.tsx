/*
 * Renders the panel that lists the editor's keyboard shortcuts by tab and lets the user change
 * them. The rows come from SHORTCUT_TABS, and the settings hook supplies the bindings and the ids
 * already used, which decide the caps and the highlighting. One recorder serves the whole panel
 * and is passed down to the buttons, so at most one shortcut is recorded at a time. A recorded
 * combination either goes straight into the preferences or becomes a conflict, which
 * ConflictPopover shows until the user decides.
 */
import { type CSSProperties, Fragment, useEffect, useRef, useState } from 'react'
import { Button, Icon, IconButton, KeyCap, Popover, ScrollArea, Tabs, useT } from '../../../design/index.ts'
import { commandName, isCustomBinding, restoreDefaultShortcuts } from '../../commands/bindings.ts'
import { COMMANDS_BY_ID, formatShortcut, shortcutPrefs, useShortcutSettings } from '../../commands/index.ts'
import { printedCharacter } from '../../commands/key-labels.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { KeyboardLayoutTab } from './KeyboardLayoutTab.tsx'
import { capsOfGesture, compactCapsOfCommands, type KeyCapText } from './key-caps.ts'
import { bindShortcut, type Recorder, useShortcutRecorder } from './recorder.ts'
import './shortcuts.css'
import { findNewlyCompletedTab, SHORTCUT_TABS, type ShortcutsRow, usageIdsOf } from './tabs.ts'

/**
 * Duration of the celebration in ms. When the user has used all shortcuts of a tab, its rows light up one after the
 * other.
 */
const CELEBRATION_MS = 6000
/**
 * Returns the delay in ms before a row lights up. It grows with the distance from the row at which the celebration
 * starts.
 */
const celebrationDelay = (position: number, from: number) => 110 * Math.abs(position - from) + 100

/**
 * Keeps the content unmounted while the panel is closed. Each opening therefore starts on the
 * essential tab, and shortcuts used in the meantime start no celebration, because the content
 * takes its comparison list when it mounts.
 */
export function ShortcutsPanel() {
  return useUi((ui) => ui.shortcutsOpen) ? <ShortcutsPanelContent /> : null
}

function ShortcutsPanelContent() {
  const t = useT()
  const ed = useEditor()
  const [tab, setTab] = useState('essential')
  const recorder = useShortcutRecorder()
  const celebrated = useCompletedTabCelebration()
  const shown = SHORTCUT_TABS.find(({ id }) => id === tab)
  // The layout tab exists only here. It isn't in SHORTCUT_TABS, so the lookup above finds nothing
  // for it, which selects KeyboardLayoutTab below, and it can't be completed.
  const tabs = [...SHORTCUT_TABS, { id: 'layout', label: 'Keyboard layout' }]
  const close = () => {
    ed.ui.set({ shortcutsOpen: false })
    ed.focusCanvas()
  }
  return (
    <section className="shortcuts" aria-label={t('Keyboard shortcuts')}>
      <header>
        <Tabs
          label={t('Keyboard shortcuts')}
          value={tab}
          onChange={setTab}
          tabs={tabs.map(({ id, label }) => ({ value: id, label: t(label), lit: celebrated?.tab === id }))}
        />
        <IconButton icon="24.close.small" label={t('Close')} onClick={close} />
      </header>
      <ScrollArea className="shortcuts-body">
        {shown ? (
          <ShortcutColumns
            columns={shown.columns}
            recorder={recorder}
            from={celebrated?.tab === tab ? celebrated.from : null}
          />
        ) : (
          <KeyboardLayoutTab />
        )}
      </ScrollArea>
      <ConflictPopover recorder={recorder} />
    </section>
  )
}

/**
 * Returns the tab that the user has just completed by using its last unused shortcut, and the position of that
 * shortcut. Null when the celebration is over.
 */
function useCompletedTabCelebration() {
  const { used } = useShortcutSettings()
  const before = useRef(used)
  const [celebrated, setCelebrated] = useState<{ tab: string; from: number } | null>(null)
  useEffect(() => {
    // On the first run both lists are the same, so no tab counts as newly completed.
    const done = findNewlyCompletedTab(before.current, used, SHORTCUT_TABS)
    // Updated before the early return, so that the next change is compared with this list even if
    // no tab was completed now.
    before.current = used
    if (!done) return
    setCelebrated({ tab: done.tab.id, from: done.from })
    const timer = setTimeout(() => setCelebrated(null), CELEBRATION_MS)
    return () => clearTimeout(timer)
  }, [used])
  return celebrated
}

interface ColumnsProps {
  columns: readonly (readonly ShortcutsRow[])[]
  recorder: Recorder
  /** Position of the row at which the celebration starts, or null if there is none. */
  from: number | null
}

/**
 * A row of commands stays if at least one of its ids is registered. Headings and rows with fixed
 * keys always stay.
 */
const hasCommands = (row: ShortcutsRow) =>
  row.kind !== 'keys' || row.commands.some((id) => COMMANDS_BY_ID.has(id))

function ShortcutColumns({ columns, recorder, from: celebrationStartRow }: ColumnsProps) {
  // Holds the rows before hasCommands filters them, so a hidden row leaves a gap in the numbers
  // instead of shifting the later ones.
  const order = columns.flat()
  return (
    <div className="shortcuts-columns">
      {columns.map((rows, i) => (
        <div key={i}>
          {rows.filter(hasCommands).map((row) => (
            <ShortcutRow
              key={row.kind === 'heading' ? row.text : row.id}
              row={row}
              number={order.indexOf(row) + 1}
              recorder={recorder}
              delay={
                celebrationStartRow === null
                  ? null
                  : celebrationDelay(order.indexOf(row), celebrationStartRow)
              }
            />
          ))}
        </div>
      ))}
    </div>
  )
}

interface RowLineProps {
  row: ShortcutsRow
  /** The row's position on its tab, starting at 1. */
  number: number
  recorder: Recorder
  /**
   * Null without a celebration. Otherwise the wait in ms: with a start at 2, the row at index 5
   * gets 110 * 3 + 100 = 430.
   */
  delay: number | null
}

function ShortcutRow({ row, number, recorder, delay: celebrationDelayMs }: RowLineProps) {
  const t = useT()
  // Read before the return for headings, because React needs the same hooks in the same order on
  // each render.
  const { used, bindings } = useShortcutSettings()
  if (row.kind === 'heading') return <h3>{t(row.text)}</h3>
  // One used command is enough to light a row with two, whereas completing the tab takes both.
  const lit = usageIdsOf(row).some((id) => used.includes(id))
  const label = row.label ? t(row.label) : commandName(usageIdsOf(row)[0] ?? '')
  const description = row.kind === 'keys' ? row.description : undefined
  const style =
    celebrationDelayMs === null ? undefined : ({ '--delay': `${celebrationDelayMs}ms` } as CSSProperties)
  // The data attributes work by presence: an empty string sets one, and undefined leaves it out.
  // The reset button passes the latest bindings through restoreDefaultShortcuts for one command
  // after the other and stores the result in a single update.
  return (
    <div
      className="shortcuts-row"
      data-described={description ? '' : undefined}
      data-lit={lit ? '' : undefined}
      data-celebrate={celebrationDelayMs === null ? undefined : ''}
      style={style}
    >
      {row.icon && <Icon name={row.icon} />}
      {description && <span className="shortcuts-number">{number}</span>}
      <span className="shortcuts-label">{label}</span>
      {row.kind === 'fixed' ? (
        <KeyCaps caps={capsOfGesture(row.caps).map((cap) => ({ ...cap, text: t(cap.text) }))} lit={lit} />
      ) : (
        <>
          {row.commands.some((id) => isCustomBinding(id, bindings)) && (
            <IconButton
              icon="24.undo"
              className="shortcuts-reset"
              label={t('Reset shortcut')}
              onClick={() =>
                shortcutPrefs.update({
                  bindings: row.commands.reduce(restoreDefaultShortcuts, shortcutPrefs.get().bindings),
                })
              }
            />
          )}
          {compactCapsOfCommands(row.commands, bindings, undefined, printedCharacter).map(
            ({ command, caps }, i) => (
              <Fragment key={command}>
                {i > 0 && <span className="shortcuts-and">{t('and')}</span>}
                <RecordShortcutButton
                  slot={`${row.id}:${i}`}
                  command={command}
                  name={row.commands.length > 1 ? commandName(command) : label}
                  caps={caps}
                  lit={lit}
                  recorder={recorder}
                />
              </Fragment>
            ),
          )}
          {description && <small>{t(description)}</small>}
        </>
      )}
    </div>
  )
}

/**
 * The index serves as the key because a text can occur twice, as in the row for opacity 0%, whose
 * caps are 0 and 0.
 */
const KeyCaps = ({ caps, lit }: { caps: readonly KeyCapText[]; lit: boolean }) => (
  <span className="shortcuts-caps">
    {caps.map(({ text, icon }, i) => (
      <KeyCap key={i} size="small" icon={icon} lit={lit}>
        {text}
      </KeyCap>
    ))}
  </span>
)

interface CapsButtonProps {
  /**
   * Row id and position of the command, such as view.zoom-in:1 for the second command of the zoom
   * row. Compared with recorder.recording to tell whether this button is the active one.
   */
  slot: string
  command: string
  name: string
  /**
   * Empty if the command has no shortcut; the button then says None.
   */
  caps: readonly KeyCapText[]
  lit: boolean
  recorder: Recorder
}

/**
 * Clicking starts a recording for this button's slot. Meanwhile the button shows the held
 * modifiers and a prompt instead of its caps. The recorder's pointer handler looks for the
 * data-recording attribute, so without it a press on this button would end the recording. The ref
 * registers the element to which a conflict popover is attached.
 */
function RecordShortcutButton({ slot, command, name, caps, lit, recorder }: CapsButtonProps) {
  const t = useT()
  const recording = recorder.recording === slot
  return (
    <button
      ref={recorder.anchor(slot)}
      type="button"
      className="shortcuts-change"
      data-recording={recording ? '' : undefined}
      aria-label={t('Change shortcut: {name}', { name })}
      onClick={() => recorder.record(command, slot)}
    >
      {recording ? (
        <>
          <KeyCaps caps={recorder.held} lit={false} />
          <KeyCap size="small" recording>
            {t('Press keys…')}
          </KeyCap>
        </>
      ) : caps.length > 0 ? (
        <KeyCaps caps={caps} lit={lit} />
      ) : (
        <span className="shortcuts-none">{t('None')}</span>
      )}
    </button>
  )
}

/** Shows which commands already use a shortcut, and lets the user assign it to the new command instead. */
function ConflictPopover({ recorder }: { recorder: Recorder }) {
  const t = useT()
  const { conflict, closeConflict } = recorder
  if (!conflict) return null
  const { command, combo, conflicts, anchor } = conflict
  // A conflict without an id has no command whose shortcut could be replaced, so the popover then
  // offers only OK.
  const reserved = conflicts.some(({ id }) => id === undefined)
  const names = conflicts.map(({ label }) => `“${label}”`).join(', ')
  const text = reserved ? '{keys} is kept for {label}' : '{keys} is already used by {label}'
  return (
    <Popover
      anchor={anchor}
      placement="top"
      arrow
      width={260}
      label={t('Shortcut in use')}
      onClose={closeConflict}
    >
      <div className="shortcuts-conflict">
        <p>{t(text, { keys: formatShortcut(combo), label: names })}</p>
        <div>
          <Button onClick={closeConflict}>{reserved ? t('OK') : t('Cancel')}</Button>
          {!reserved && (
            <Button
              variant="primary"
              onClick={() => {
                // True makes the change go through despite the conflicts that were found. The
                // popover has to be closed separately, since storing the binding leaves the
                // conflict state as it is.
                bindShortcut(command, combo, true)
                closeConflict()
              }}
            >
              {t('Replace')}
            </Button>
          )}
        </div>
      </div>
    </Popover>
  )
}
