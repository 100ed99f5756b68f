/** Theme, language and size of the whole interface. */
import type { Locale, ThemeState } from '../shared/bridge.ts'
import { getLocale, parseLocale, registerCatalogue, setLocale } from '../shared/i18n/index.ts'
import { DEFAULT_ZOOM_STOP, type GraphicsBackend, isZoomStop, ZOOM_STOPS } from './settings.ts'
import type { Shell } from './shell.ts'

/**
 * Keeps the theme choice, contrast, underlining and zoom stop in memory, read from the settings
 * once in the constructor; the language lives in the i18n module. Each setter updates its value
 * first, then saves it, then tells pages, windows and menu, because these read the new state back
 * from here.
 */
export class Look {
  #shell: Shell
  #preference: ThemeState['preference']
  /** Undefined follows the system. */
  #contrast: boolean | undefined
  #underlineLinks: boolean
  #stop: number
  /**
   * The `themeArg()` that was last announced. `themeChanged` compares with it to drop repeated
   * calls.
   */
  #sent = ''

  constructor(shell: Shell) {
    this.#shell = shell
    const { theme, contrast, underlineLinks, zoomStop } = shell.settings.read()
    this.#preference = theme === 'light' || theme === 'dark' ? theme : 'system'
    this.#contrast = contrast
    this.#underlineLinks = underlineLinks === true
    this.#stop = zoomStop ?? DEFAULT_ZOOM_STOP
  }

  theme(): ThemeState {
    const system = this.#shell.platform.system.theme
    const dark = this.#preference === 'dark' || (this.#preference === 'system' && system.dark)
    return {
      preference: this.#preference,
      resolved: dark ? 'dark' : 'light',
      contrast: this.#contrast ?? system.contrast,
      underlineLinks: this.#underlineLinks,
    }
  }

  /**
   * Joins the whole theme state into one string, such as `dark:dark:contrast:`. Preference and
   * result are both in it, so going from `system` to `dark` on a dark system still counts as a
   * change.
   */
  themeArg(): string {
    const { preference, resolved, contrast, underlineLinks } = this.theme()
    return [preference, resolved, contrast ? 'contrast' : '', underlineLinks ? 'underline' : ''].join(':')
  }

  setTheme(next: unknown): ThemeState {
    this.#preference = next === 'light' || next === 'dark' ? next : 'system'
    // `system` is saved as undefined, which the constructor reads as `system` again.
    this.#shell.settings.change({ theme: this.#preference === 'system' ? undefined : this.#preference })
    return this.themeChanged()
  }

  setContrast(on: boolean): ThemeState {
    this.#contrast = on
    // False is saved as false, not as undefined as for the underlines, because undefined would
    // follow the system again.
    this.#shell.settings.change({ contrast: on })
    return this.themeChanged()
  }

  setUnderlineLinks(on: boolean): ThemeState {
    this.#underlineLinks = on
    this.#shell.settings.change({ underlineLinks: on || undefined })
    return this.themeChanged()
  }

  /** Called by whoever may have changed it; each change goes out once. */
  themeChanged(): ThemeState {
    const state = this.theme()
    const key = this.themeArg()
    if (key === this.#sent) return state
    // Set before anyone is told, so a call that comes back here meanwhile finds nothing new and
    // returns.
    this.#sent = key
    this.#shell.views.push('theme:changed', state)
    for (const window of this.#shell.windows.controllers.values()) window.themeChanged()
    this.#shell.gate.lookChanged()
    this.#shell.menu.markTheme(state.preference)
    return state
  }

  locale(): Locale {
    return getLocale()
  }

  async initLocale() {
    await this.#applyLocale(this.#shell.settings.read().locale ?? 'en')
    // Takes the state at the start as already announced, so the first `themeChanged` without a
    // real difference sends nothing.
    this.#sent = this.themeArg()
  }

  async #applyLocale(next: Locale) {
    if (next === 'tr') {
      // The Turkish texts are loaded only when chosen, and registered before the switch so that
      // they are there once the locale is `tr`.
      const { TR } = await import('../shared/i18n/tr/index.ts')
      registerCatalogue('tr', TR)
    }
    setLocale(next)
  }

  async setLocale(wanted: unknown): Promise<Locale> {
    const next = parseLocale(wanted)
    if (next === getLocale()) return next
    // Must finish before pages, frames and menu are told, or they would be redrawn in the old
    // language.
    await this.#applyLocale(next)
    this.#shell.settings.change({ locale: next === 'tr' ? 'tr' : undefined })
    this.#shell.views.push('locale:changed', next)
    // with it go the names of the frames
    for (const window of this.#shell.windows.controllers.values()) window.layout()
    this.#shell.gate.lookChanged()
    this.#shell.menu.refresh()
    this.#shell.store.localeChanged(next)
    return next
  }

  get zoom(): number {
    return this.#stop / 100
  }

  get scale(): number {
    return this.#stop
  }

  setScale(next: number): number {
    const stop = isZoomStop(next) ? next : DEFAULT_ZOOM_STOP
    if (stop === this.#stop) return stop
    this.#stop = stop
    this.#shell.settings.change({ zoomStop: stop })
    for (const window of this.#shell.windows.controllers.values()) window.layout()
    this.#shell.gate.lookChanged()
    this.#shell.menu.refresh()
    return stop
  }

  stepScale(by: 1 | -1): number {
    // Beyond either end the lookup gives undefined. At the first stop, a step of -1 reads index
    // -1, so the current stop is kept.
    return this.setScale(ZOOM_STOPS[ZOOM_STOPS.indexOf(this.#stop) + by] ?? this.#stop)
  }

  graphicsBackend(): GraphicsBackend {
    // Only the returned value changes for `webgpu`; the saved setting stays as it is.
    const { graphicsBackend = 'default' } = this.#shell.settings.read()
    // kept for when something draws with it
    return graphicsBackend === 'webgpu' ? 'default' : graphicsBackend
  }

  /** What an editor page reads from its address about the graphics setting. */
  backendQuery(): string {
    // The result starts with `&`, so it must be appended to an address that already has a query.
    const backend = this.graphicsBackend()
    return backend === 'default' ? '' : `&gfx=${backend}`
  }
}
