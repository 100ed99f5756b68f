/*
 * Runs a prototype on a canvas and draws the player's controls around it. `usePlayerEngine`
 * provides the engine, and `useRunningPrototype` provides `state`, from which the menus, the
 * device, the text field and the step counter are drawn. Input goes the other way: keys, pointers,
 * menu entries and buttons act on the engine, and `read` then brings `state` up to date. Listeners
 * that outlive a render reach the latest callbacks through refs.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import type { Engine, FontProvider, PresentState } from '../../../engine/index.ts'
import { Dialog, Icon, IconButton, MenuButton, Spinner, showToast, useT } from '../design/index.ts'
import { SimulatedDevice } from './device/SimulatedDevice.tsx'
import { createPlaceholderDomain } from './device/site.ts'
import { FlowList } from './FlowList.tsx'
import { handlePlayerKey, type KeyActions } from './keys.ts'
import { copyPrototypeLink } from './link.ts'
import { deviceMenu, HIDE_UI_SHORTCUT, optionsMenu, PRESENT_SHORTCUTS, runMenuEntry } from './menus.ts'
import { PlayerError } from './PlayerError.tsx'
import { usePageScroll } from './page-scroll.ts'
import { forwardPointers, onTwoFingerHold } from './pointers.ts'
import { isSidebarOpen, saveSidebarOpen } from './saved-settings.ts'
import './present.css'
import { HiddenTextInput } from './HiddenTextInput.tsx'
import type { PresentationSource } from './source.ts'
import { usePlayerEngine } from './use-engine.ts'
import { type PresentUrlOptions, useRunningPrototype } from './use-run.ts'

interface Props {
  source: PresentationSource
  page?: string
  node?: string
  urlOptions?: PresentUrlOptions
  fonts?: FontProvider
  /**
   * Opens the dialog to share the prototype. If this function is missing, the share button copies the prototype's link
   * instead.
   */
  onShare?: (screen: string | null) => void
  /**
   * The button for the editor is drawn only if this is given.
   */
  onOpenEditor?: (page?: string) => void
  /**
   * Adds the close button. It also marks the player as embedded, so the mode that fills a phone's
   * page stays off.
   */
  onClose?: () => void
  onRestart?: () => void
  onReady?: (engine: Engine) => void
  onState?: (state: PresentState) => void
  /** Whether the player is shown next to the editor's canvas, without the player's controls. */
  inline?: boolean
  /** Whether the player is hidden for the moment. The prototype doesn't run then. */
  hidden?: boolean
}

/** The player: runs the prototype of one page, with menus, a list of flows and the simulated device around it. */
export function PresentationView(props: Props) {
  const { source, page, urlOptions, fonts, onShare, onOpenEditor, onClose, onRestart, inline = false } = props
  const { hidden = false } = props
  const t = useT()
  const canvas = useRef<HTMLCanvasElement>(null)
  const films = useRef<HTMLDivElement>(null)
  // The engine hook needs callbacks whose functions come from `useRunningPrototype`, which itself
  // needs the engine. This ref breaks the circle: the callbacks look up the functions when they
  // are called. Until the first assignment, the answer is that nothing is being presented.
  const hear = useRef<{ presenting(): boolean; changed(): void }>({ presenting: () => false, changed() {} })
  const ready = usePlayerEngine({
    canvas,
    source,
    page,
    fonts,
    presenting: () => hear.current.presenting(),
    changed: () => hear.current.changed(),
  })
  // `ready` can be empty, hold an engine or hold an error. Without an engine this is null, and the
  // code below has to cope with that.
  const engine = ready && 'engine' in ready ? ready.engine : null
  const run = useRunningPrototype({
    ...props,
    engine,
    canvas,
    films,
    file: source.stateKey ?? source.fileName,
    url: urlOptions,
    embedded: inline || !!onClose,
    inline,
    hidden,
  })
  const { state, read } = run
  // Renewed on each render, so that the engine's callbacks don't keep an outdated `isOn` or
  // `read`.
  hear.current = { presenting: run.isOn, changed: read }

  // The URL option only sets the initial value. Later the user's choice counts, even if the prop
  // changes.
  const [hideUi, setHideUi] = useState(urlOptions?.hideUi ?? false)
  // The function itself is passed, so React calls it for the first render only.
  const [sidebar, setSidebar] = useState(isSidebarOpen)
  const [shortcuts, setShortcuts] = useState(false)
  const touch = matchMedia('(pointer: coarse)').matches
  // in a phone's browser, a prototype without controls fills the whole page and scrolls with it
  const edge = hideUi && touch && !inline && !onClose && typeof window.quorix !== 'object'
  const place = usePageScroll({ on: edge, engine, canvas, state })
  // Before the controls disappear, a message tells how to get them back. On touch devices it names
  // the two-finger hold, because the corner button isn't drawn while `edge` is set.
  const toggleUi = () => {
    if (!hideUi)
      showToast({
        message: touch
          ? t('UI hidden. Touch and hold with two fingers to show it again.')
          : t('UI hidden. Use the options button in the corner, or {key}, to show it again.', {
              key: HIDE_UI_SHORTCUT,
            }),
      })
    setHideUi(!hideUi)
  }
  const toggleSidebar = () => {
    saveSidebarOpen(!sidebar)
    setSidebar(!sidebar)
  }

  // Forwarding is tied to one engine and to the value of `edge`, so it is set up again when either
  // changes. Without an engine there is nothing to forward to.
  useEffect(
    () =>
      engine && canvas.current
        ? forwardPointers(canvas.current, engine, { after: read, before: place, pageScrolls: edge })
        : undefined,
    [engine, read, place, edge],
  )
  // The gesture is needed only while the controls are hidden on a touch device. Showing them again
  // runs the cleanup.
  useEffect(
    () => (hideUi && touch ? onTwoFingerHold(canvas.current!, () => setHideUi(false)) : undefined),
    [hideUi, touch],
  )

  const actions = useRef<KeyActions>(null)
  // The key listeners read this ref when a key arrives. They thus get the current callbacks
  // without being removed and added on each render, and the effect below needs no dependency on
  // them.
  actions.current = {
    inline,
    onClose,
    onRestart,
    toggleUi,
    toggleShortcuts: () => setShortcuts((open) => !open),
    reload: run.restart,
    read,
  }
  useEffect(() => {
    // A hidden player listens to no keys, so they stay with the rest of the page.
    if (hidden) return
    const element = canvas.current!
    // Next to the editor, the player gets keys only while the focus is on its canvas. Otherwise it
    // listens to the whole window, and to the one that contains the canvas, which needn't be the
    // window of this script.
    const target: EventTarget = inline ? element : (element.ownerDocument.defaultView ?? window)
    const onKey = (event: Event) => handlePlayerKey(event as KeyboardEvent, engine, element, actions.current!)
    const onBlur = () => {
      // A key that is released after the focus has left sends no `keyup` here, so the engine is
      // told of a release instead. The engine may already be destroyed when the event comes.
      if (engine && !engine.destroyed) engine.presentKey('up', 0, 0)
    }
    // `blur` doesn't bubble: on the window, this reacts to the window losing the focus, not to a
    // button inside it.
    target.addEventListener('blur', onBlur)
    // On the window, capturing lets this handler see a key before the elements in the page do.
    // Removal needs the same flag, or the listener would stay.
    target.addEventListener('keydown', onKey, true)
    target.addEventListener('keyup', onKey, true)
    return () => {
      target.removeEventListener('blur', onBlur)
      target.removeEventListener('keydown', onKey, true)
      target.removeEventListener('keyup', onKey, true)
    }
  }, [engine, inline, hidden])

  // This function must stay the same between renders. `HiddenTextInput` has an effect that depends
  // on it, and a new function would run that effect's cleanup, which can move the focus, while the
  // text field is still there.
  const back = useCallback(() => canvas.current?.focus({ preventScroll: true }), [])
  // Serves the device menu and the options menu. The player's own entries are handled first, and
  // all others need an engine and a state. The focus then returns to the canvas, so that the next
  // key reaches the prototype.
  const choose = (id: string) => {
    if (id === 'sidebar') toggleSidebar()
    else if (id === 'hide-ui') toggleUi()
    else if (id === 'keys') setShortcuts(true)
    else if (engine && state) runMenuEntry(engine, state, id, run.keyOf)
    read()
    back()
  }
  // Presses and releases a key on behalf of a button. The codes match the shortcuts shown on the
  // buttons: 82 is R, 37 the left arrow and 39 the right arrow.
  const step = (keyCode: number) => {
    engine?.presentKey('down', keyCode, 0)
    engine?.presentKey('up', keyCode, 0)
    read()
    back()
  }

  // A given `onShare` takes precedence over copying the link, and gets null as long as no screen
  // is known. With neither `onShare` nor a `fileKey` nothing happens, but the button isn't drawn
  // then.
  const share = () => {
    const screen = state?.screen ?? null
    if (onShare) return onShare(screen)
    if (source.fileKey) void copyPrototypeLink(source.fileKey, screen)
  }
  // An error from creating the engine takes precedence over one from the run. Either of them
  // replaces the spinner and removes the list of flows and the step buttons.
  const error = ready && 'error' in ready ? ready.error : run.error
  const bar = !inline && !hideUi
  // The index counts from 0 and is shown plus 1: a step of [2, 5] reads "3 / 5". The fallback [0,
  // 0] hides the footer, which needs a count above 1.
  const [index, count] = state?.step ?? [0, 0]
  // a link may name only a screen and no page: use the page that the engine shows then
  const shownPage = page ?? (state && engine && !engine.destroyed ? engine.getSelection().pageId : undefined)
  // Shared by the bar and the corner button, so both offer the same entries. Before there is a
  // state, the list is empty.
  const options = () => (state ? optionsMenu(state, { shortcuts: state.shortcuts, hideUi }) : [])
  return (
    <section
      className="present"
      data-theme="dark"
      data-bar={bar ? '' : undefined}
      data-edge={edge ? '' : undefined}
      hidden={hidden}
      aria-label={t('Prototype')}
    >
      {bar && (
        <header className="present-bar">
          <IconButton
            size="large"
            icon="24.sidebar"
            label={t('Flows')}
            aria-pressed={sidebar}
            onClick={toggleSidebar}
          />
          <h1 className="present-title">{source.fileName}</h1>
          <span className="present-gap" />
          <IconButton
            size="large"
            icon="24.refresh"
            label={t('Restart')}
            shortcut="R"
            onClick={() => step(82)}
          />
          {state?.device && (
            <MenuButton
              label={t('Device')}
              align="end"
              entries={() => deviceMenu(state)}
              onSelect={choose}
              tooltip
            >
              <Icon name="24.proto.scale.fit" />
            </MenuButton>
          )}
          <MenuButton label={t('Options')} align="end" entries={options} onSelect={choose} tooltip>
            <Icon name="24.adjust.small" />
          </MenuButton>
          {/* without a `fileKey` there is no link to copy: this page's own URL works on no other device */}
          {(onShare || source.fileKey) && (
            <IconButton
              size="large"
              icon={onShare ? '24.share' : '24.link'}
              label={onShare ? t('Share prototype') : t('Copy link')}
              onClick={share}
            />
          )}
          {onOpenEditor && (
            <IconButton
              size="large"
              icon="24.design"
              label={t('Open in editor')}
              onClick={() => onOpenEditor(shownPage)}
            />
          )}
          {onClose && (
            <IconButton size="large" icon="24.close" label={t('Close')} shortcut="Esc" onClick={onClose} />
          )}
        </header>
      )}
      {bar && sidebar && engine && !error && (
        <FlowList
          engine={engine}
          page={shownPage}
          current={state?.start ?? null}
          onChoose={(node) => {
            // Passes the page only if the caller named one, and leaves the property out otherwise,
            // instead of setting it to undefined.
            engine.presentStart({ ...(page && { page }), node })
            read()
            back()
          }}
        />
      )}
      <div className="present-stage">
        <div ref={films} aria-hidden />
        <canvas
          ref={canvas}
          className="present-canvas"
          data-empty={!state || undefined}
          tabIndex={0}
          aria-label={t('Prototype')}
        />
        {engine && state?.device && (
          <SimulatedDevice
            engine={engine}
            state={state}
            canvas={canvas.current!}
            page={shownPage}
            site={createPlaceholderDomain(source.fileName)}
          />
        )}
        {engine && state?.field && (
          <HiddenTextInput engine={engine} field={state.field} read={read} leave={back} />
        )}
        {error ? <PlayerError error={error} /> : !state && <Spinner className="present-wait" />}
      </div>
      {bar && count > 1 && !error && (
        <footer className="present-steps">
          <IconButton
            icon="24.chevron.left"
            label={t('Previous frame')}
            shortcut="←"
            disabled={index <= 0}
            onClick={() => step(37)}
          />
          <span>
            {index + 1} / {count}
          </span>
          <IconButton
            icon="24.chevron.right"
            label={t('Next frame')}
            shortcut="→"
            disabled={index >= count - 1}
            onClick={() => step(39)}
          />
        </footer>
      )}
      {hideUi && !inline && !edge && (
        <MenuButton
          className="present-corner"
          label={t('Options')}
          align="end"
          entries={options}
          onSelect={choose}
        >
          <Icon name="24.more" />
        </MenuButton>
      )}
      <Dialog
        title={t('Keyboard shortcuts')}
        size="small"
        open={shortcuts}
        onClose={() => setShortcuts(false)}
      >
        <dl className="present-keys">
          {PRESENT_SHORTCUTS.map(([label, keys]) => (
            <div key={label}>
              <dt>{t(label)}</dt>
              <dd>
                {keys.map((key) => (
                  <kbd key={key}>{key === 'Space' ? t('Space') : key}</kbd>
                ))}
              </dd>
            </div>
          ))}
        </dl>
      </Dialog>
    </section>
  )
}
