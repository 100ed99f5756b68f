import { type KeyboardEvent, useEffect, useId, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { getLocale } from '../../../../shared/i18n/index.ts'
import { comboOfKeyPress, isSameCombo } from '../../../../shared/shortcuts/combos.ts'
import {
  Banner,
  EmptyState,
  Icon,
  IconButton,
  IS_MAC,
  Portal,
  ScrollArea,
  SearchField,
  showToast,
  Tabs,
  useDismiss,
  useT,
} from '../../../design/index.ts'
import { getAi } from '../../ai/service.ts'
import { COMMANDS_BY_ID } from '../../commands/index.ts'
import { toBindingCode } from '../../commands/key-labels.ts'
import { componentIndexOf, insertInstance } from '../../components/index.ts'
import { lastNamePart, searchAssets } from '../../components/search.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { preferenceValue } from '../../controller/preferences.ts'
import { type ActionItem, listSearchableActions, runMenuItem } from '../../menus/index.ts'
import { addRecentComponent } from '../../menus/recent-components.ts'
import type { PluginParameter, PluginService } from '../../plugins/service.ts'
import { AiNotice } from './AiNotice.tsx'
import { AI_ROW_BY_ID, aiActionItems, imageActionItems } from './ai-rows.ts'
import { closeActionsMenu } from './close.ts'
import './actions.css'
import { addRun, loadFrecency, recentActions, saveFrecency, saveRecentAction } from './frecency.ts'
import { actionsMenuPlacement, MENU_HEIGHT, MENU_WIDTH, menuPlacementAtCanvasEdge } from './placement.ts'
import { isPluginNameTyped, type PluginRow, pluginRows } from './plugin-rows.ts'
import { defaultSuggestionIndex } from './prompt.ts'
import { type ActionRow, actionRows } from './rows.ts'
import { runAiAction, useAiActions } from './use-ai.ts'
import { useParameterPrompt, usePlugins } from './use-plugins.ts'

/** How long the menu stays open after a setting was switched on or off, so that the user sees its new state. In ms. */
const TOGGLE_CLOSE_MS = 350
/** The maximum number of components in the list. Users find further components by typing more of the name. */
const MAX_COMPONENTS = 200

type Tab = 'actions' | 'plugins' | 'assets'

const findToolbar = () => document.querySelector('[data-ds="EditorToolbar"]')
const menuPlacement = () =>
  actionsMenuPlacement(findToolbar()?.getBoundingClientRect(), { width: innerWidth, height: innerHeight })

const isToggleKey = (event: KeyboardEvent): boolean => {
  const code = toBindingCode(event.code)
  const press = code && comboOfKeyPress(event.nativeEvent, code)
  return (
    !!press && COMMANDS_BY_ID.get('tool.actions')?.keys?.some((combo) => isSameCombo(combo, press)) === true
  )
}

export function Actions() {
  return useUi((ui) => ui.actionsOpen) ? <ActionsMenu /> : null
}

/** Runs the action of a row and adds it to the history of used actions. */
function runAndRecordAction(ed: EditorController, items: readonly ActionItem[], id: string): boolean {
  const row = AI_ROW_BY_ID.get(id)
  const ran = row ? runAiAction(ed, row) : runMenuItem(ed, id)
  if (ran) {
    saveRecentAction(id)
    const label = items.find((item) => item.id === id)?.label ?? id
    saveFrecency(addRun(loadFrecency(), label, Date.now()))
  }
  return ran
}

function findComponentRows(ed: EditorController, query: string): ActionRow[] {
  const found = searchAssets(componentIndexOf(ed).assets(), query.trim()).slice(0, MAX_COMPONENTS)
  return found.map(({ id, name, kind, pageName, target }) => ({
    key: `asset:${id}`,
    label: lastNamePart(name),
    section: pageName,
    icon: kind === 'set' ? '16.component.set' : '16.component',
    run() {
      const made = insertInstance(ed, target) !== null
      if (made) addRecentComponent(ed.source.fileKey ?? '', id)
      return made
    },
  }))
}

function ActionsMenu() {
  const t = useT()
  const ed = useEditor()
  const id = useId()
  const panel = useRef<HTMLDivElement>(null)
  const list = useRef<HTMLDivElement>(null)
  /** The height of the menu before an AI action started. */
  const lastHeight = useRef(0)
  const [at, setAt] = useState(menuPlacement)
  const [tab, setTab] = useState<Tab>(() => ed.ui.get().actionsTab ?? 'actions')
  const [query, setQuery] = useState('')
  // index of the highlighted row; null highlights the first row that can run
  const [active, setActive] = useState<number | null>(null)
  // increases when a setting is switched in the menu, so that its row is built again with the new state
  const [toggled, setToggled] = useState(0)
  // the history as it was when the menu opened, so that rows don't move while the menu is open
  const [history] = useState(() => ({ frecency: loadFrecency(), recents: recentActions() }))
  const closing = useRef<ReturnType<typeof setTimeout>>(undefined)
  const [opener] = useState(() => document.querySelector('[data-tool="actions"]'))
  const { actions: aiActions, state: aiState } = useAiActions(ed)
  const { plugins, lists } = usePlugins(ed)
  const { prompt, begin, answer, cancel } = useParameterPrompt(query)

  const close = () => {
    clearTimeout(closing.current)
    closeActionsMenu(ed)
  }
  useDismiss(panel, close, { ignore: opener, escape: false })
  useEffect(() => {
    const resized = () => setAt(menuPlacement())
    addEventListener('resize', resized)
    return () => {
      removeEventListener('resize', resized)
      clearTimeout(closing.current)
    }
  }, [])

  const search = (text: string) => {
    setQuery(text)
    setActive(null)
  }
  const turnTo = (next: Tab) => {
    setTab(next)
    setActive(null)
  }

  const items = useMemo(() => {
    const own = aiState
      ? aiActionItems(ed, aiState.enabled, aiState.outOfCredits !== null)
      : imageActionItems(ed)
    return [...own, ...listSearchableActions(ed)]
  }, [ed, aiState, toggled])

  // whether the menu was closed; a plugin that is still starting then has to be stopped
  const isClosed = useRef(false)
  useEffect(() => {
    isClosed.current = false
    return () => {
      isClosed.current = true
    }
  }, [])

  /**
   * Whether a plugin is starting that will ask for parameters. Until its first question is shown, Enter is ignored,
   * because the user presses it to answer that question.
   */
  const starting = useRef(false)
  const ask = async ({ ref, command }: PluginRow, parameters: readonly PluginParameter[]) => {
    starting.current = true
    try {
      const run = await plugins?.run(ref, command, { awaitParameters: true })
      if (!run) return
      if (isClosed.current) return run.stop()
      // the user has already typed the answer to the plugin's question after the search text, so keep only this part
      setQuery((typed) => (typed.startsWith(query) ? typed.slice(query.length) : ''))
      setActive(null)
      begin(run, ref, parameters)
    } finally {
      starting.current = false
    }
  }
  const startPlugin = (row: PluginRow): boolean => {
    if (!plugins) return false
    if (row.parameters) void ask(row, row.parameters)
    else void plugins.run(row.ref, row.command)
    return true
  }
  const rowOfPlugin = (row: PluginRow, section = row.section): ActionRow => ({
    key: `${section}/${row.key}`,
    label: row.label,
    section,
    disabled: row.disabled !== null,
    plugin: row,
    run: () => startPlugin(row),
  })

  const asked = prompt?.defs[prompt.index]
  const question = prompt ? `${prompt.ref.name} › ${asked?.name}` : ''
  const rows = useMemo((): ActionRow[] => {
    if (prompt)
      return prompt.suggestions.map(({ name }, i) => ({
        key: `suggestion:${i}`,
        label: name,
        section: question,
        run: () => false,
      }))
    if (tab === 'assets') return findComponentRows(ed, query)
    if (tab === 'plugins') return plugins ? pluginRows(plugins, query).map((row) => rowOfPlugin(row)) : []
    const run = (action: string) => runAndRecordAction(ed, items, action)
    const { frecency, recents } = history
    const found = actionRows(items, query, recents, run, { frecency })
    if (query.trim()) {
      const own = plugins ? pluginRows(plugins, query) : []
      const rows = own.map((row) => rowOfPlugin(row, t('Plugins')))
      return own[0] && isPluginNameTyped(own[0], query) ? [...rows, ...found] : [...found, ...rows]
    }
    const shown = new Set(found.map(({ key }) => key.slice(key.indexOf(':'))))
    const others = actionRows(items, '', [], run, { all: true, frecency })
    return [
      ...found,
      ...others
        .filter(({ key }) => !shown.has(key.slice(key.indexOf(':'))))
        .sort((a, b) => Number(a.disabled ?? false) - Number(b.disabled ?? false))
        .map((row) => ({ ...row, section: t('All actions') })),
    ]
  }, [ed, t, items, history, tab, query, prompt, plugins, lists])

  const usable = rows.findIndex(({ disabled }) => !disabled)
  const first = prompt ? defaultSuggestionIndex(prompt, query) : Math.max(0, usable)
  const current = Math.min(active ?? first, rows.length - 1)
  useLayoutEffect(() => {
    list.current?.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: 'nearest' })
  }, [current, rows])

  const pick = (index: number) => {
    if (starting.current) return
    if (prompt) {
      const next = answer(prompt.suggestions[index])
      if (next === 'done') close()
      else if (next !== prompt) search('')
      return
    }
    const row = rows[index]
    if (!row || row.disabled) return
    if (row.checkable) {
      if (!row.run()) return
      setToggled((count) => count + 1)
      closing.current = setTimeout(close, TOGGLE_CLOSE_MS)
    } else if (row.ai || row.plugin?.parameters) {
      if (row.ai) search('')
      row.run()
    } else {
      close()
      if (!row.run() && tab === 'assets') showToast({ message: t("The instance couldn't be inserted") })
    }
  }

  const page =
    aiActions && aiState && (aiState.form || aiState.run || aiState.error) ? getAi()?.Page : undefined
  const move = (by: number) => setActive(Math.max(0, Math.min(rows.length - 1, current + by)))

  /** Handles a key press. Returns true if the menu used the key. */
  const take = (event: KeyboardEvent): boolean => {
    const { key, ctrlKey, metaKey, altKey, shiftKey } = event
    if (isToggleKey(event)) close()
    else if (page) {
      if (key !== 'Escape') return false
      if (aiState?.run) aiActions?.stop()
      // after an error, go back to the form with the user's text
      else aiActions?.openForm((aiState?.error && aiState.form) || null)
    } else if (key === 'Escape') {
      if (prompt) {
        cancel()
        search('')
      } else if (query) search('')
      else close()
    } else if (key === 'Tab' && prompt) pick(current)
    else if (key === 'Tab' && preferenceValue(ed.ui.get(), 'actionsTabFocus')) move(shiftKey ? -1 : 1)
    else if (key === 'ArrowDown') move(1)
    else if (key === 'ArrowUp') move(-1)
    else if (IS_MAC && ctrlKey && !metaKey && !altKey && (key === 'n' || key === 'p'))
      move(key === 'n' ? 1 : -1)
    else if (key === 'Enter' && event.target instanceof HTMLInputElement) {
      // if the user holds Enter too long, it mustn't also answer the next question
      if (!event.repeat) pick(current)
    } else return false
    return true
  }

  const tabs = [
    { value: 'actions' as const, label: t('Actions') },
    ...(plugins ? [{ value: 'plugins' as const, label: t('Plugins') }] : []),
    { value: 'assets' as const, label: t('Components') },
  ]
  const Page = page
  // the form of an AI action is only as high as its content
  const height = page ? { maxHeight: MENU_HEIGHT } : { height: MENU_HEIGHT }
  const isRunning = !!aiState?.run
  const placement = {
    ...(page && aiState?.draft ? menuPlacementAtCanvasEdge() : { ...at, width: MENU_WIDTH, ...height }),
    // keep the menu's height while the action is running; otherwise the second click of a double-click could hit the
    // canvas, which closes the menu and stops the action
    ...(isRunning && { minHeight: lastHeight.current }),
  }
  useLayoutEffect(() => {
    if (!isRunning) lastHeight.current = panel.current?.offsetHeight ?? 0
  })
  const hint = asked
    ? asked.name
    : tab === 'assets'
      ? t('Search components')
      : tab === 'plugins'
        ? t('Search plugins')
        : t('Search actions')
  return (
    <Portal anchor={ed.canvas}>
      <div
        ref={panel}
        role="dialog"
        aria-label={t('Actions')}
        className="actions"
        data-floating
        lang={getLocale()}
        style={placement}
        onKeyDownCapture={(event) => {
          // ignore keys in lists and pickers that were opened from the menu, because these handle their own keys
          const isHere = panel.current?.contains(event.target as Element)
          if (!isHere || event.nativeEvent.isComposing || !take(event)) return
          event.preventDefault()
          event.stopPropagation()
        }}
        onKeyDown={(event) => event.stopPropagation()}
        onKeyUp={(event) => event.stopPropagation()}
      >
        {Page ? (
          <Page />
        ) : (
          <>
            <SearchField
              autoFocus
              size="large"
              className="actions-search"
              value={query}
              onChange={search}
              label={hint}
              placeholder={hint}
              list={{ id: `${id}-list`, active: rows[current] && `${id}-${current}` }}
            />
            {!prompt && (
              <Tabs
                label={t('Actions')}
                value={tab}
                tabs={tabs}
                onChange={turnTo}
                className="actions-tabs"
                // move the focus to the text field, so that the user can go on typing
                onClick={() => panel.current?.querySelector('input')?.focus()}
              />
            )}
            {aiState && tab === 'actions' && !prompt && <AiNotice state={aiState} />}
            {prompt?.error && <Banner tone="danger">{prompt.error}</Banner>}
            {prompt?.loading && <p className="actions-loading">{prompt.loading}</p>}
            <ScrollArea className="actions-scroll">
              <div
                ref={list}
                id={`${id}-list`}
                role="listbox"
                aria-label={t('Actions')}
                data-icons={rows.some(({ icon }) => icon) ? '' : undefined}
                className="actions-list"
                // a click on a row leaves the focus in the text field, for example to answer the next question of a
                // plugin
                onMouseDown={(event) => event.preventDefault()}
              >
                {rows.map((row, i) => (
                  <ActionLine
                    key={row.key}
                    id={`${id}-${i}`}
                    row={row}
                    heading={row.section !== rows[i - 1]?.section ? row.section : ''}
                    active={i === current}
                    onPoint={() => setActive(i)}
                    onPick={() => pick(i)}
                    plugins={prompt ? null : plugins}
                  />
                ))}
                {/* without suggestions, the plugin's question is still shown above the list */}
                {rows.length === 0 && prompt && <Heading>{question}</Heading>}
                {rows.length === 0 && !prompt && (
                  <EmptyState
                    icon="24.search"
                    title={
                      query.trim()
                        ? t('No results for “{query}”', { query })
                        : tab === 'plugins'
                          ? t('No plugins yet')
                          : t('No components yet')
                    }
                  />
                )}
              </div>
            </ScrollArea>
          </>
        )}
      </div>
    </Portal>
  )
}

/** A button that saves a plugin or removes it from the saved plugins. Menus also list the saved plugins. */
function SavePluginButton({ plugin: { ref }, plugins }: { plugin: PluginRow; plugins: PluginService }) {
  const t = useT()
  const isSaved = plugins.isSaved(ref)
  return (
    <IconButton
      className="actions-star"
      icon={isSaved ? '24.star' : '24.star.outline'}
      label={isSaved ? t('Remove from saved plugins') : t('Save plugin')}
      data-on={isSaved ? '' : undefined}
      // keep the keyboard focus in the text field
      tabIndex={-1}
      onPointerDown={(event) => event.preventDefault()}
      onClick={(event) => {
        event.stopPropagation()
        plugins.setSaved(ref, !isSaved)
      }}
    />
  )
}

const Heading = ({ children }: { children: string }) => (
  <div role="presentation" className="actions-heading">
    {children}
  </div>
)

interface LineProps {
  id: string
  row: ActionRow
  /** The heading to show above this row if it is the first one of its section; otherwise empty. */
  heading: string
  active: boolean
  onPoint: () => void
  onPick: () => void
  plugins: PluginService | null
}

function ActionLine({ id, row, heading, active, onPoint, onPick, plugins }: LineProps) {
  const t = useT()
  const { label, icon, shortcut, disabled, plugin } = row
  return (
    <>
      {heading && <Heading>{heading}</Heading>}
      <div
        id={id}
        role="option"
        aria-selected={active}
        aria-disabled={disabled || undefined}
        // screen readers shouldn't read out the save button as part of the name
        aria-label={plugin && label}
        className="actions-line"
        onPointerMove={active ? undefined : onPoint}
        onClick={onPick}
      >
        <span className="actions-icon">{icon && <Icon name={icon} />}</span>
        <span className="actions-label">{label}</span>
        {disabled ? (
          <span className="actions-aside">
            {plugin?.disabled ? t(plugin.disabled) : active && t('Not available now')}
          </span>
        ) : (
          shortcut && <kbd className="actions-aside">{shortcut}</kbd>
        )}
        {plugins && plugin?.command === '' && <SavePluginButton plugin={plugin} plugins={plugins} />}
      </div>
    </>
  )
}
