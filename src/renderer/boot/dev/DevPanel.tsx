/**
 * A panel for developers, in which they try other values of design tokens on the running page and collect a report
 * about elements that look wrong.
 */
import { type KeyboardEvent, useCallback, useEffect, useRef, useState } from 'react'
import type { Theme } from '../../../shared/design/tokens.ts'
import { themeOf } from '../../design/theme.ts'
import './dev.css'
import { labelOf, outlineMatches, selectorFor, startPicking } from './element-picker.ts'
import {
  applyStyleChanges,
  changesAsCss,
  editReportItem,
  type Overrides,
  type ReportItem,
  reportAsMarkdown,
  setOverrides,
  updateDevState,
  useDevState,
} from './state.ts'
import { deriveBrandTokens, listTokenNames, parseHexOrRgba, readDeclaredTokens } from './tokens.ts'

/** The CSS properties of an element that are listed in the report. */
const REPORTED_PROPERTIES = [
  'color',
  'background-color',
  'font',
  'padding',
  'margin',
  'border-radius',
  'gap',
] as const

/**
 * Follows the theme that the page's root element currently has, and falls back to light if it has
 * none. It watches the attributes themselves, so it notices a change no matter which code makes
 * it.
 */
function useRootTheme(): Theme {
  const read = () => themeOf(document.documentElement) ?? 'light'
  const [theme, setTheme] = useState(read)
  useEffect(() => {
    const look = new MutationObserver(() => setTheme(read()))
    look.observe(document.documentElement, { attributeFilter: ['data-theme', 'data-contrast'] })
    return () => look.disconnect()
  }, [])
  return theme
}

/**
 * The developer panel. `first` is the key of the shortcut that has loaded it: "KeyD" opens the panel, "KeyC" also
 * starts picking an element.
 */
export function DevPanel({ first }: { first?: string }) {
  // The panel can also be loaded just because there are stored changes. Then `first` is undefined
  // and it stays closed, unless the address contains `tokens`.
  const [open, setOpen] = useState(
    () => first !== undefined || new URLSearchParams(location.search).has('tokens'),
  )
  const [tab, setTab] = useState<'tokens' | 'report'>('tokens')
  // The id of the report entry that is unfolded, or null if none is.
  const [focus, setFocus] = useState<string | null>(null)
  const [picking, setPicking] = useState<{ stop: () => void } | null>(null)
  const panel = useRef<HTMLDivElement>(null)
  const { tokens, report } = useDevState()
  const theme = useRootTheme()
  // Runs once after mounting, even while the panel is closed, so that stored changes affect the
  // page without anybody opening it.
  useEffect(applyStyleChanges, [])

  // Has no dependencies, so its identity never changes and the effect below that starts picking
  // for "KeyC" doesn't run again on later renders.
  const pick = useCallback(() => {
    setOpen(true)
    const run = startPicking(
      panel.current,
      (element) => {
        // An element that is already in the report gives the id of its existing entry, so picking
        // it again unfolds that entry. Picking then stops, which means one element per run.
        setFocus(addToReport(element))
        setTab('report')
        run.stop()
      },
      () => setPicking(null),
    )
    setPicking(run)
  }, [])

  // The key press that loaded the panel happened before the listener below existed, so picking has
  // to be started from here.
  useEffect(() => {
    if (first === 'KeyC') pick()
  }, [first, pick])

  // The key listener is registered only once and would otherwise keep the values of the first
  // render, in which `picking` is null. Through this ref it sees the current run and can stop it.
  const latest = useRef({ picking, pick })
  latest.current = { picking, pick }
  useEffect(() => {
    const onKeyDown = (event: globalThis.KeyboardEvent) => {
      if (!event.altKey || !event.shiftKey || !(event.metaKey || event.ctrlKey)) return
      // Compares the physical key, because holding Alt can change the character that `key`
      // reports.
      if (event.code === 'KeyD') setOpen((now) => !now)
      else if (event.code === 'KeyC') {
        if (latest.current.picking) latest.current.picking.stop()
        else latest.current.pick()
      } else return
      // Reached only for the two shortcuts; other combinations have returned above and keep their
      // normal effect.
      event.preventDefault()
    }
    // Listens in the capture phase, so the shortcuts also work while the focus is in one of the
    // panel's fields, which stop the propagation of key presses. Removing the listener needs the
    // same `true`.
    window.addEventListener('keydown', onKeyDown, true)
    return () => {
      window.removeEventListener('keydown', onKeyDown, true)
      latest.current.picking?.stop()
    }
  }, [])

  // Has to stay below the hooks, which must run in each render. The component remains mounted
  // while closed, so its shortcuts and its state survive.
  if (!open) return null
  return (
    <div ref={panel} role="dialog" aria-label="Design tokens and report" className="dev-panel">
      <header>
        <button type="button" data-on={tab === 'tokens' ? '' : undefined} onClick={() => setTab('tokens')}>
          Tokens
        </button>
        <button type="button" data-on={tab === 'report' ? '' : undefined} onClick={() => setTab('report')}>
          Report{report.length > 0 && ` ${report.length}`}
        </button>
        <button
          type="button"
          title="Inspect (⌥⇧⌘C)"
          data-on={picking ? '' : undefined}
          onClick={() => (picking ? picking.stop() : pick())}
        >
          {picking ? 'Picking… Esc' : 'Inspect'}
        </button>
        <span>{theme}</span>
        <button type="button" aria-label="Close" onClick={() => setOpen(false)}>
          ×
        </button>
      </header>
      {tab === 'tokens' ? (
        <TokensTab theme={theme} overrides={tokens[theme]} />
      ) : (
        <ReportTab items={report} focus={focus} setFocus={setFocus} />
      )}
    </div>
  )
}

/** Adds an element to the report if it isn't there yet. Returns the id of its entry. */
function addToReport(element: Element): string {
  const selector = selectorFor(element)
  const box = element.getBoundingClientRect()
  const style = getComputedStyle(element)
  // The view is the name of the first query parameter, so "?editor&file=x" gives "editor", and an
  // address without parameters gives "files". `before` keeps the computed styles at the time of
  // picking, with which later edits can be compared.
  const item: ReportItem = {
    id: Array.from({ length: 8 }, () => Math.floor(Math.random() * 36).toString(36)).join(''),
    view: [...new URLSearchParams(location.search).keys()][0] ?? 'files',
    url: location.pathname + location.search,
    label: labelOf(element),
    text: (element.textContent ?? '').trim().replace(/\s+/g, ' ').slice(0, 80),
    selector,
    size: [Math.round(box.width), Math.round(box.height)],
    before: Object.fromEntries(REPORTED_PROPERTIES.map((name) => [name, style.getPropertyValue(name)])),
    edits: {},
    note: '',
    at: Date.now(),
  }
  // The callback below may replace this id with that of a known entry. This relies on
  // `updateDevState` calling it before it returns.
  let id = item.id
  updateDevState((state) => {
    // The selector identifies an element. If it is known, the state is returned as it is, which
    // keeps the note and the edits of the entry. New entries go to the front.
    const known = state.report.find((other) => other.selector === selector)
    if (known) id = known.id
    return known ? state : { ...state, report: [item, ...state.report] }
  })
  return id
}

/**
 * The brand pattern isn't tied to a prefix, so a token such as "--vuzir-color-bg-brand" is listed
 * under both Brand and Colors. Other takes the "--ds-" tokens that none of the groups above claim
 * by prefix, so a new group also needs its prefix excluded there.
 */
const TOKEN_GROUPS = [
  { id: 'brand', label: 'Brand', match: /color-.*(brand|selected)/ },
  { id: 'color', label: 'Colors', match: /^--vuzir-color-/ },
  { id: 'app', label: 'App', match: /^--ds-color-/ },
  { id: 'type', label: 'Type', match: /^--ds-(font|tracking|weight)/ },
  { id: 'size', label: 'Sizes', match: /^--ds-(size|space|radius)/ },
  { id: 'other', label: 'Other', match: /^--ds-(?!color|font|tracking|weight|size|space|radius)/ },
] as const

export function TokensTab({ theme, overrides }: { theme: Theme; overrides: Overrides }) {
  // Passing the function itself makes React collect the names only once, when the tab is first
  // shown.
  const [names] = useState(listTokenNames)
  const [group, setGroup] = useState<(typeof TOKEN_GROUPS)[number]['id']>('brand')
  const [filter, setFilter] = useState('')
  const match = TOKEN_GROUPS.find(({ id }) => id === group)?.match ?? /./
  const wanted = filter.trim().toLowerCase()
  const rows = names.filter((name) => match.test(name) && name.includes(wanted))
  // Gives the values in effect on the page, changes included, and not the ones originally
  // declared.
  const style = getComputedStyle(document.documentElement)
  const changed = Object.keys(overrides).length
  return (
    <>
      <BrandColorField />
      <nav>
        {TOKEN_GROUPS.map(({ id, label }) => (
          <button key={id} type="button" data-on={id === group ? '' : undefined} onClick={() => setGroup(id)}>
            {label}
          </button>
        ))}
      </nav>
      <input
        placeholder="Filter tokens"
        value={filter}
        onChange={(event) => setFilter(event.target.value)}
        onKeyDown={(event) => event.stopPropagation()}
      />
      <div className="dev-rows">
        {rows.length === 0 && 'No tokens'}
        {rows.map((name) => {
          const value = style.getPropertyValue(name).trim()
          return (
            <div key={name} data-changed={name in overrides ? '' : undefined}>
              {parseHexOrRgba(value) && <i style={{ background: value }} />}
              <span title={name}>{name.replace(/^--(ds|vuzir-color)-/, '')}</span>
              <ValueField
                value={value}
                // an empty text removes the change, so that the token has its original value again
                onCommit={(text) =>
                  setOverrides(theme, ({ [name]: _, ...now }) => (text ? { ...now, [name]: text } : now))
                }
              />
            </div>
          )
        })}
      </div>
      <footer>
        <span>{changed ? `${changed} changed in ${theme}` : `${rows.length} tokens`}</span>
        <button type="button" disabled={changed === 0} onClick={() => setOverrides(theme, () => ({}))}>
          Reset {theme}
        </button>
      </footer>
    </>
  )
}

export function BrandColorField() {
  // Is empty if the value can't be read as a hex or rgba colour.
  const computed = parseHexOrRgba(
    getComputedStyle(document.documentElement).getPropertyValue('--vuzir-color-bg-brand'),
  )
  const pair = (value: number) => Math.round(value).toString(16).padStart(2, '0')
  // A colour input accepts only six hex digits, so the alpha value is cut off and each channel is
  // padded: 13 becomes "0d".
  const brand = computed ? `#${computed.slice(0, 3).map(pair).join('')}` : '#0d99ff'
  // Serves both the colour input and the text field. A missing "#" is added, so "14ae5c" works,
  // while short forms such as "#fff" and other texts are ignored.
  const set = (text: string) => {
    const value = text.startsWith('#') ? text : `#${text}`
    if (!/^#[0-9a-f]{6}$/i.test(value)) return
    const base = readDeclaredTokens()
    // Changes both themes, whichever is showing. The derived tokens are laid over the existing
    // changes, so changes to other tokens stay.
    for (const theme of ['light', 'dark'] as const)
      setOverrides(theme, (now) => ({ ...now, ...deriveBrandTokens(value, theme, base) }))
  }
  return (
    <div className="dev-brand">
      <b>Brand colour</b>
      <input
        type="color"
        aria-label="Brand colour"
        value={brand}
        onChange={(event) => set(event.target.value)}
      />
      <ValueField value={brand} onCommit={set} />
      <small>sets every brand token, light + dark</small>
    </div>
  )
}

interface ValueFieldProps {
  value: string
  onCommit: (text: string) => void
  placeholder?: string
}

/** A text field that commits its text when the user presses Enter or leaves the field. */
function ValueField({ value, onCommit, placeholder }: ValueFieldProps) {
  // Null means that nothing is being edited and the field shows `value`. An empty string is
  // different: the user has cleared the field.
  const [typed, setTyped] = useState<string | null>(null)
  // Resets `typed` before reporting the text, so the field shows `value` again even if the owner
  // rejects the input. It also means that leaving the field after Enter doesn't commit a second
  // time. Text that equals `value` after trimming isn't reported.
  const commit = () => {
    const text = typed?.trim()
    setTyped(null)
    if (text !== undefined && text !== value) onCommit(text)
  }
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    // Keeps typing from reaching key handlers further up, which could take a letter for a
    // shortcut.
    event.stopPropagation()
    if (event.key === 'Enter') commit()
    else if (event.key === 'Escape') setTyped(null)
  }
  return (
    <input
      spellCheck={false}
      aria-label="Value"
      placeholder={placeholder}
      value={typed ?? value}
      onChange={(event) => setTyped(event.target.value)}
      onBlur={commit}
      onKeyDown={onKeyDown}
    />
  )
}

interface ReportProps {
  items: readonly ReportItem[]
  focus: string | null
  setFocus: (id: string | null) => void
}

function ReportTab({ items, focus, setFocus }: ReportProps) {
  const [copied, setCopied] = useState(false)
  // Is undefined if no entry is unfolded or if the entry has been cleared.
  const shown = items.find(({ id }) => id === focus)?.selector
  // Depends on the selector and not on the entry, so typing a note doesn't draw the outlines anew.
  // What `outlineMatches` returns serves as the effect's cleanup.
  useEffect(() => (shown ? outlineMatches(shown) : undefined), [shown])
  // If the browser refuses access to the clipboard, the error is swallowed and the button simply
  // never says "Copied".
  const copy = () =>
    navigator.clipboard.writeText(reportAsMarkdown(items)).then(
      () => {
        setCopied(true)
        setTimeout(() => setCopied(false), 1200)
      },
      () => {},
    )
  const state = useDevState()
  const download = () => {
    // Contains the whole state, so the token changes of both themes are saved along with the
    // report, plus the same changes as CSS.
    const text = JSON.stringify({ ...state, css: changesAsCss() }, null, 2)
    const address = URL.createObjectURL(new Blob([text], { type: 'application/json' }))
    // The first 10 characters of the ISO text are the date, in UTC and not in local time.
    const name = `mirelo-ui-report-${new Date().toISOString().slice(0, 10)}.json`
    Object.assign(document.createElement('a'), { href: address, download: name }).click()
    // The browser reads the address after the click has returned, so it is released a second
    // later. Without this the blob would stay in memory until the page is closed.
    setTimeout(() => URL.revokeObjectURL(address), 1000)
  }
  // Empties only the report; changed tokens stay and are reset in the other tab.
  const clear = () => {
    if (confirm('Clear the whole report and its edits?'))
      updateDevState((state) => ({ ...state, report: [] }))
  }
  const none = items.length === 0
  return (
    <>
      <div className="dev-rows">
        {none && 'Press Inspect (⌥⇧⌘C), then click anything in the app to add it here with your note.'}
        {items.map((item) => (
          <details key={item.id} open={item.id === focus}>
            <summary
              onClick={(event) => {
                // Stops the browser from toggling the entry by itself. `focus` alone decides what
                // is open, so at most one entry is unfolded, and clicking it again closes it.
                event.preventDefault()
                setFocus(item.id === focus ? null : item.id)
              }}
            >
              {item.label} <small>{item.text}</small>
            </summary>
            <textarea
              aria-label="Note"
              placeholder="What is wrong with it?"
              value={item.note}
              onKeyDown={(event) => event.stopPropagation()}
              onChange={(event) => editReportItem(item.id, (now) => ({ ...now, note: event.target.value }))}
            />
            {Object.entries(item.before).map(([name, before]) => (
              <div key={name} data-changed={name in item.edits ? '' : undefined}>
                <span>{name}</span>
                <ValueField
                  value={item.edits[name] ?? before}
                  onCommit={(text) =>
                    editReportItem(item.id, (now) => ({ ...now, edits: { ...now.edits, [name]: text } }))
                  }
                />
              </div>
            ))}
          </details>
        ))}
      </div>
      <footer>
        <span>{items.length} items</span>
        <button type="button" disabled={none} onClick={copy}>
          {copied ? 'Copied' : 'Copy report'}
        </button>
        <button type="button" disabled={none} onClick={download}>
          Download
        </button>
        <button type="button" disabled={none} onClick={clear}>
          Clear
        </button>
      </footer>
    </>
  )
}
