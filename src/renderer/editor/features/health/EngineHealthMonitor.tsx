/*
 * Watches the engine's heap and graphics while the editor is open, and turns problems into a card,
 * a dialog or a toast. A `MemoryMonitor` receives callbacks to read and free memory and sends back
 * states, from which the component chooses the usage card or the out-of-memory dialog. Graphics
 * errors have their own state and dialog. Recovery mode is part of the page's URL, so entering or
 * leaving it means saving and then loading the page again. Apart from all this, a check for
 * software rendering is scheduled on mount.
 */
import { useEffect, useState } from 'react'
import { hasSoftwareWebGL2, onEngineAbort } from '../../../../../engine/index.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { Button, Dialog, IconButton, showToast, useT } from '../../../design/index.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { editorBridge } from '../../route/spare-page.ts'
import { unsavedChangesText } from '../../save-status/reminder.ts'
import { whenIdle } from '../../session/scheduling.ts'
import { destroyParkedEngine } from '../presentation/source.ts'
import './health.css'
import { readDeviceValue, writeDeviceValue } from '../../../device-storage.ts'
import {
  EXIT_RECOVERY_PERCENT,
  HeapMemoryMode,
  heapModeOf,
  MemoryMonitor,
  type MemoryState,
  urlWithRecoveryMode,
} from './memory.ts'

const MAX_SAVE_MS = 5000

/**
 * The URL is the only thing that carries the mode over to the next page load, where `heapModeOf`
 * reads it from `location.search`.
 */
const reloadPage = (inRecovery: boolean) => {
  location.href = urlWithRecoveryMode(location.href, inRecovery)
}

/** Monitors the engine's memory and graphics, and explains what to do if there is a problem. */
export function EngineHealthMonitor() {
  const ed = useEditor()
  const { engine } = ed
  const wanted = useUi((ui) => ui.memoryUsage === true)
  const [state, setState] = useState<MemoryState | null>(null)
  const [closed, setClosed] = useState(false)
  // Starts with the engine's current error, so that one from before this component was mounted is
  // shown too. Later errors arrive through `onGfxError`.
  const [gfxError, setGfxError] = useState(engine.gfxError)
  /**
   * Saves changes and reloads the page. After `MAX_SAVE_MS`, the page is reloaded even if saving hasn't finished,
   * because without free memory it never would.
   */
  const reload = async (inRecovery: boolean) => {
    const late = new Promise((resolve) => setTimeout(resolve, MAX_SAVE_MS))
    // A failed save is ignored and leads straight to the reload, because staying on a page without
    // memory wouldn't help. Whichever promise settles first decides when the page reloads.
    await Promise.race([ed.source.flush().catch(() => {}), late])
    reloadPage(inRecovery)
  }
  // Unlike `reload`, this has no time limit and reloads only after a successful flush. The editor
  // still works at this point, so if saving fails, the user stays in recovery mode and sees the
  // reason.
  const exitRecovery = () =>
    ed.flush('leave').then(
      () => reloadPage(false),
      (error: Error) => void showToast({ message: unsavedChangesText(error.message), kind: 'error' }),
    )

  useEffect(() => {
    const monitor = new MemoryMonitor(
      {
        // A destroyed engine isn't asked for its heap. The monitor gets undefined instead of a
        // number.
        used: () => (engine.destroyed ? undefined : engine.heapUsed()),
        // Besides the engine's own memory, this gives up things that are kept for later: the
        // parked engine and, unless a preview is open, the kept preview.
        purge: () => {
          engine.purgeMemory()
          destroyParkedEngine(ed)
          if (!ed.ui.get().preview) ed.ui.set({ previewKept: null })
        },
      },
      heapModeOf(location.search),
    )
    // Subscribes before starting, so that a state sent during the start isn't missed. Each call
    // returns a function that undoes it, and the cleanup runs them all. An abort of the engine is
    // treated as running out of memory, whatever the last measured usage was.
    const offs = [
      monitor.subscribe(setState),
      monitor.start(),
      engine.onGfxError(setGfxError),
      onEngineAbort(() => monitor.outOfMemory()),
    ]
    return () => offs.forEach((off) => void off())
  }, [ed, engine])
  // Checking the browser's graphics blocks the page for a moment, so wait until it is idle.
  useEffect(
    () => (editorBridge() ? undefined : whenIdle(warnOnceIfSoftwareRendering, MAX_WARNING_DELAY_MS)),
    [],
  )

  if (!state) return null
  const recovery = state.mode === HeapMemoryMode.RECOVERY
  // High usage and recovery mode bring up the card even if the user hasn't turned on the memory
  // display.
  const pressing = state.warning === 'high' || recovery
  const close = () => (wanted ? ed.ui.set({ memoryUsage: false }) : setClosed(true))
  return (
    <>
      {state.warning !== 'out' && (pressing || (wanted && !closed)) && (
        <MemoryUsageCard state={state} onClose={close} onExitRecovery={exitRecovery} />
      )}
      {state.warning === 'out' && (
        <OutOfMemoryDialog recovery={recovery || engine.destroyed} onReload={() => void reload(!recovery)} />
      )}
      {gfxError && <GfxErrorDialog onClose={() => setGfxError(null)} />}
    </>
  )
}

/**
 * Checks the most urgent case first, so a high warning wins over the hint that recovery mode can
 * be left. Null means that the card shows only the number and the bar. The texts are returned in
 * English, and the card translates them.
 */
function memoryAdviceFor({
  warning,
  mode,
  percent,
  recovered,
}: MemoryState): [header: string, body: string] | null {
  const recovery = mode === HeapMemoryMode.RECOVERY
  if (warning === 'high') {
    return recovery
      ? [
          'Memory usage is high',
          'This file is still over its memory limit. Reduce its memory usage to leave recovery mode.',
        ]
      : ['Almost out of memory', 'To avoid losing access to this file, reduce its memory usage.']
  }
  if (recovery && percent < EXIT_RECOVERY_PERCENT) {
    return ['Memory usage is low', 'This file uses less memory now. You can leave recovery mode.']
  }
  return recovered ? ["You're good to go", 'This file has enough memory now.'] : null
}

function MemoryUsageCard(props: { state: MemoryState; onClose: () => void; onExitRecovery: () => void }) {
  const t = useT()
  const { warning, mode, percent } = props.state
  const high = warning === 'high'
  // Cut and not rounded, so 99.9 is shown as 99% and 100% appears only once it is reached. The bar
  // uses the exact value but stops at full width: 104.6 would read 104% with a bar of 100%.
  const shown = Math.trunc(percent)
  const advice = memoryAdviceFor(props.state)
  // Has to match the condition for the "You can leave recovery mode" advice in `memoryAdviceFor`.
  // Otherwise the text could appear without its button, or the button without its text.
  const mayExit = mode === HeapMemoryMode.RECOVERY && !high && percent < EXIT_RECOVERY_PERCENT
  return (
    <div className="memory-card" role="status" data-memory-usage="" data-level={high ? 'error' : 'safe'}>
      <div className="memory-card-title">
        <span>{t('Memory usage')}</span>
        <span>{shown}%</span>
        {!high && <IconButton icon="16.close" label={t('Close')} tooltip={false} onClick={props.onClose} />}
      </div>
      <div
        className="memory-card-bar"
        role="progressbar"
        aria-label={t('Memory usage')}
        aria-valuemin={0}
        aria-valuemax={100}
        aria-valuenow={shown}
      >
        <div style={{ width: `${Math.min(100, percent)}%` }} />
      </div>
      {advice && (
        <>
          <strong>{t(advice[0])}</strong>
          <p>{t(advice[1])}</p>
        </>
      )}
      {mayExit && <Button onClick={props.onExitRecovery}>{t('Exit recovery mode')}</Button>}
    </div>
  )
}

/**
 * Has no `onClose`, as the button is meant to be the way out.
 */
function OutOfMemoryDialog({ recovery, onReload }: { recovery: boolean; onReload: () => void }) {
  const t = useT()
  // Never set back to false, because the reload replaces the page. Until then, the button shows
  // that saving is still running, which can take up to `MAX_SAVE_MS`.
  const [leaving, setLeaving] = useState(false)
  const leave = () => {
    setLeaving(true)
    onReload()
  }
  const button = (
    <Button variant="primary" data-autofocus loading={leaving} onClick={leave}>
      {recovery ? t('Reload') : t('Open in recovery mode')}
    </Button>
  )
  return (
    <Dialog open title={recovery ? t('Reload the file') : t('Out of memory')} footer={button}>
      <p>
        {recovery
          ? t('This file ran out of memory. Reload it to keep working; changes not saved yet may be lost.')
          : t(
              'This file ran out of memory. Open it in recovery mode, with more memory, to reduce its memory usage.',
            )}
      </p>
    </Dialog>
  )
}

/**
 * Closing only clears the component's copy of the error, so another report from the engine opens
 * the dialog again.
 */
function GfxErrorDialog({ onClose }: { onClose: () => void }) {
  const t = useT()
  const button = (
    <Button variant="primary" data-autofocus onClick={onClose}>
      {t('Got it')}
    </Button>
  )
  return (
    <Dialog open title={t("We can't open that file")} onClose={onClose} footer={button}>
      <p>{t("We're having trouble with WebGL on this device. If this problem persists, restart the app.")}</p>
    </Dialog>
  )
}

/**
 * Stores "1" after the message was shown, and null once hardware rendering was found.
 */
const ACCELERATION_SHOWN_KEY = 'mirelo-acceleration-warned'
const ACCELERATION_TOAST_MS = 8_000
const MAX_WARNING_DELAY_MS = 2000

/**
 * Shows a message if the browser draws without the graphics card. The message is shown only once, and again only if
 * hardware acceleration has worked in between. The desktop app doesn't need it, because users can't change the settings
 * of its browser.
 */
function warnOnceIfSoftwareRendering(): void {
  if (!hasSoftwareWebGL2()) return void writeDeviceValue(ACCELERATION_SHOWN_KEY, null)
  // If nothing can be stored, don't show the message, because it would appear every time.
  if (readDeviceValue(ACCELERATION_SHOWN_KEY) === '1' || !writeDeviceValue(ACCELERATION_SHOWN_KEY, '1'))
    return
  const message = t(
    "Hardware acceleration is turned off. Turn it on in your browser's settings for the best performance.",
  )
  showToast({ message, duration: ACCELERATION_TOAST_MS })
}
