/** The interface's theme, language and scale. */
import type { ThemeState } from '../../shared/bridge.ts'
import { getLocale, type Locale, parseLocale, setLocale } from '../../shared/i18n/index.ts'
import { loadCatalogue } from '../../shared/i18n/load-catalogue.ts'
import { Emitter } from '../../shared/store/index.ts'
import type { System } from '../platform/types.ts'
import { DEFAULT_ZOOM_STOP, type GraphicsBackend, isZoomStop, type Settings, ZOOM_STOPS } from './settings.ts'

export class Appearance {
  /** Emitted after a change, with the name of what has changed */
  readonly changes = new Emitter<'theme' | 'locale' | 'scale'>()
  #system: Pick<System, 'theme'>
  #settings: Settings
  #preference: ThemeState['preference']
  /** Whether the user has turned high contrast on or off; undefined to follow the system */
  #contrast: boolean | undefined
  #underlineLinks: boolean
  #stop: number
  #sent = ''

  constructor(system: Pick<System, 'theme'>, settings: Settings) {
    this.#system = system
    this.#settings = settings
    const { theme, contrast, underlineLinks, zoomStop } = settings.read()
    this.#preference = theme === 'light' || theme === 'dark' ? theme : 'system'
    this.#contrast = contrast
    this.#underlineLinks = underlineLinks === true
    this.#stop = zoomStop ?? DEFAULT_ZOOM_STOP
  }

  theme(): ThemeState {
    const system = this.#system.theme
    const dark = this.#preference === 'dark' || (this.#preference === 'system' && system.dark)
    return {
      preference: this.#preference,
      resolved: dark ? 'dark' : 'light',
      contrast: this.#contrast ?? system.contrast,
      underlineLinks: this.#underlineLinks,
    }
  }

  encodedTheme(): string {
    const { preference, resolved, contrast, underlineLinks } = this.theme()
    return [preference, resolved, contrast ? 'contrast' : '', underlineLinks ? 'underline' : ''].join(':')
  }

  setTheme(newTheme: unknown): ThemeState {
    this.#preference = newTheme === 'light' || newTheme === 'dark' ? newTheme : 'system'
    this.#settings.update({ theme: this.#preference === 'system' ? undefined : this.#preference })
    return this.notifyIfThemeChanged()
  }

  setHighContrast(enabled: boolean): ThemeState {
    this.#contrast = enabled
    this.#settings.update({ contrast: enabled })
    return this.notifyIfThemeChanged()
  }

  setUnderlineLinks(enabled: boolean): ThemeState {
    this.#underlineLinks = enabled
    this.#settings.update({ underlineLinks: enabled || undefined })
    return this.notifyIfThemeChanged()
  }

  /**
   * Notifies listeners if the theme has changed since the last notification. Call this after anything that may affect
   * the theme.
   */
  notifyIfThemeChanged(): ThemeState {
    const state = this.theme()
    const key = this.encodedTheme()
    if (key === this.#sent) return state
    this.#sent = key
    this.changes.emit('theme')
    return state
  }

  locale(): Locale {
    return getLocale()
  }

  async initLocale() {
    await this.#applyLocale(this.#settings.read().locale ?? 'en')
    this.#sent = this.encodedTheme()
  }

  async #applyLocale(next: Locale) {
    await loadCatalogue(next)
    setLocale(next)
  }

  async setLocale(newLocale: unknown): Promise<Locale> {
    const next = parseLocale(newLocale)
    if (next === getLocale()) return next
    await this.#applyLocale(next)
    this.#settings.update({ locale: next === 'en' ? undefined : next })
    this.changes.emit('locale')
    return next
  }

  get zoom(): number {
    return this.#stop / 100
  }

  get scale(): number {
    return this.#stop
  }

  setScale(percent: number): number {
    const stop = isZoomStop(percent) ? percent : DEFAULT_ZOOM_STOP
    if (stop === this.#stop) return stop
    this.#stop = stop
    this.#settings.update({ zoomStop: stop })
    this.changes.emit('scale')
    return stop
  }

  stepScale(step: 1 | -1): number {
    return this.setScale(ZOOM_STOPS[ZOOM_STOPS.indexOf(this.#stop) + step] ?? this.#stop)
  }

  resolveGraphicsBackend(): GraphicsBackend {
    const { graphicsBackend = 'default' } = this.#settings.read()
    // Nothing is drawn with WebGPU yet. The user's setting is kept, but has no effect until then.
    return graphicsBackend === 'webgpu' ? 'default' : graphicsBackend
  }

  /** Returns the URL parameter that tells an editor page which graphics backend to use. */
  backendQuery(): string {
    const backend = this.resolveGraphicsBackend()
    return backend === 'default' ? '' : `&gfx=${backend}`
  }
}
