import { type RefObject, useCallback, useEffect, useReducer, useRef, useState } from 'react'
import { type Engine, OK, type PresentState } from '../../../engine/index.ts'
import { t } from '../../shared/i18n/index.ts'
import type { PresentationScale } from '../../shared/prototype/screens.ts'
import {
  forgetProgress,
  progressKey,
  readSavedScale,
  readWebOptions,
  restoreProgress,
  saveProgress,
  saveScale,
} from './saved-settings.ts'
import { applyMissedChanges, type PresentationSource } from './source.ts'
import { updateViewport } from './use-engine.ts'
import { PresentationVideos } from './videos.ts'

/** Settings of the player that a link can contain. */
export interface PresentUrlOptions {
  node?: string
  scale?: PresentationScale
  deviceFrame?: boolean
  hints?: boolean
  hideUi?: boolean
  websiteBehaviours?: boolean
}

interface Inputs {
  engine: Engine | null
  source: PresentationSource
  /** The element that contains the prototype's video elements. */
  films: RefObject<HTMLElement | null>
  canvas: RefObject<HTMLCanvasElement | null>
  file: string
  page?: string
  node?: string
  url?: PresentUrlOptions
  inline: boolean
  /** Whether the player is part of another page, such as the editor. Links in the prototype then open in a new tab. */
  embedded: boolean
  hidden: boolean
  onReady?: (engine: Engine) => void
  onState?: (state: PresentState) => void
}

const POLL_MS = 150
const NO_FRAMES_MS = 1000
/**
 * Limits for preparing screens while the browser is idle, in ms. The work takes at most `PREPARE_MS` at a time, and
 * only starts if the browser expects to be idle for at least `LEAST_IDLE_MS`.
 */
const [PREPARE_MS, LEAST_IDLE_MS] = [8, 30]

const operatingSystem = (platform = navigator.platform || navigator.userAgent) => {
  const name = platform.toLowerCase()
  if (/mac|iphone|ipad/.test(name)) return 'mac'
  if (name.includes('win')) return 'windows'
  return /linux|android/.test(name) ? 'linux' : 'other'
}
const isMobileBrowser = (agent = navigator.userAgent) => /Mobi|Android|iPhone|iPad|iPod/i.test(agent)

/** Runs the prototype while the player is visible, and returns its current state. */
export function useRunningPrototype(inputs: Inputs) {
  const { engine, source, canvas, films, file, page, node, url, inline, embedded, hidden, onReady, onState } =
    inputs
  const [state, setState] = useState<PresentState | null>(null)
  const [error, setError] = useState('')
  const [attempt, again] = useReducer((count: number) => count + 1, 0)
  const run = useRef({
    on: false,
    text: '',
    key: null as string | null,
    scale: null as string | null,
    wake() {},
  })
  const hear = useRef({ onReady, onState })
  hear.current = { onReady, onState }

  const read = useCallback(() => {
    const { current } = run
    if (!engine || engine.destroyed || !current.on) return
    const answer = engine.presentState()
    if (!answer) return
    const { events, ...rest } = answer
    for (const event of events)
      if (event.type === 'OPEN_URL')
        window.open(event.url, event.newTab || embedded ? '_blank' : '_self', 'noopener')
      else if (current.key) forgetProgress(current.key)
    const { active, scale, responsive, websiteBehaviours } = answer
    if (!inline && active) {
      const text = JSON.stringify({ scale, responsive })
      // don't save the first value: it was set when the prototype started, not chosen by the viewer
      if (current.scale !== null && current.scale !== text) saveScale(file, { scale, responsive })
      current.scale = text
    }
    if (canvas.current) canvas.current.style.cursor = cursorOf(answer)
    const text = JSON.stringify(rest)
    if (text === current.text) return
    current.text = text
    setState(answer)
    hear.current.onState?.(answer)
    current.wake()
    if (current.key && active && websiteBehaviours && readWebOptions().keepState)
      saveProgress(engine, current.key)
  }, [engine, canvas, file, inline, embedded])

  const start = url?.node && !node ? url.node : node
  const isEmpty = !!state?.active && !state.screen
  const restart = useCallback(() => {
    // don't restart a page without frames: it starts by itself as soon as it has a frame
    if (!engine || engine.destroyed || isEmpty) return
    const { key } = run.current
    const keeps = key && readWebOptions().keepState && engine.presentState({ peek: true })?.websiteBehaviours
    if (keeps) saveProgress(engine, key)
    engine.presentStop()
    engine.presentStart({ ...(page && { page }), ...(start && { node: start }) })
    if (keeps) restoreProgress(engine, key)
    read()
  }, [engine, page, start, read, isEmpty])

  useEffect(() => {
    if (!engine || engine.destroyed || !canvas.current) return
    if (hidden) return engine.setPaused(true)
    const element = canvas.current
    engine.setPaused(false)
    updateViewport(engine, element)
    const { websiteBehaviours, keepState } = readWebOptions()
    const mobile = !inline && isMobileBrowser()
    engine.presentSetOptions({
      host: operatingSystem(),
      websiteBehaviours: url?.websiteBehaviours ?? websiteBehaviours,
    })
    const where = { ...(page && { page }), ...(start && { node: start }) }
    applyMissedChanges(engine, source)
    // `resume` continues the prototype if the engine comes from the previous player
    if (engine.presentStart({ ...where, resume: true }) !== OK) {
      setError(t('This page has no frames to present'))
      // try again regularly, until the page has a frame
      const timer = setInterval(() => {
        if (engine.destroyed) return
        applyMissedChanges(engine, source)
        if (engine.presentStart(where) !== OK) return
        engine.presentStop()
        again()
      }, NO_FRAMES_MS)
      return () => clearInterval(timer)
    }
    setError('')
    const key = progressKey(file, page, start)
    Object.assign(run.current, { on: true, key, scale: null, text: '' })
    if (keepState && (url?.websiteBehaviours ?? websiteBehaviours)) restoreProgress(engine, key)

    if (mobile) engine.presentSetOptions({ ignoreDevice: true })
    const scale = url?.scale ?? (mobile ? 'FIT_WIDTH' : undefined)
    const deviceFrame = url?.deviceFrame ?? (mobile ? false : undefined)
    engine.presentSetOptions({
      ...(scale && { scale }),
      ...(deviceFrame !== undefined && { deviceFrame }),
      ...(url?.hints !== undefined && { hints: url.hints }),
      // a preview in the editor may have used this engine with another scale, so reset it
      ...(!inline && !scale && { scale: null, responsive: false, ...readSavedScale(file) }),
    })

    const save = () => {
      if (
        !engine.destroyed &&
        readWebOptions().keepState &&
        engine.presentState({ peek: true })?.websiteBehaviours
      )
        saveProgress(engine, key)
    }
    window.addEventListener('pagehide', save)
    const videos = new PresentationVideos(engine, source.images, films.current!)
    const poll = setInterval(read, POLL_MS)
    const idle = createIdlePreparer(engine)
    run.current.wake = idle.wake
    read()
    if (!inline) element.focus({ preventScroll: true })
    hear.current.onReady?.(engine)
    return () => {
      window.removeEventListener('pagehide', save)
      clearInterval(poll)
      videos.dispose()
      idle.end()
      Object.assign(run.current, { on: false, key: null, scale: null, wake() {} })
      if (engine.destroyed) return
      engine.presentStop()
      engine.setPaused(true)
    }
  }, [engine, source, canvas, films, file, page, start, url, inline, hidden, read, attempt])

  return {
    state,
    error: error || (isEmpty ? t('This page has no frames to present') : ''),
    read,
    restart,
    isOn: () => run.current.on,
    keyOf: () => run.current.key,
  }
}

const cursorOf = ({ cursor, scrubbing, hotspot }: PresentState) =>
  cursor ?? (scrubbing ? 'grabbing' : hotspot ? 'pointer' : 'default')

/** Prepares the screens that the viewer may open next, while the browser is idle. */
function createIdlePreparer(engine: Engine) {
  let asked = 0
  const wake = () => {
    asked ||= requestIdleCallback((deadline) => {
      asked = 0
      if (engine.destroyed) return
      const left = deadline.timeRemaining()
      if (left < LEAST_IDLE_MS || engine.deriveNext(Math.min(PREPARE_MS, left))) wake()
    })
  }
  return { wake, end: () => cancelIdleCallback(asked) }
}
