// The first code of every page: decides theme, contrast and the root's colour before anything is painted.
;(() => {
  // tokens:start
  const SURFACE_BG = {
    app: ['#ffffff', '#2c2c2c'],
    tabbar: ['#e6e6e6', '#3b3b3b'],
    viewer: ['#f5f5f5', '#242424'],
    stage: ['#1e1e1e', '#1e1e1e'],
  }
  // tokens:end

  const root = document.documentElement
  const query = location.search
  const flag = (name) => new RegExp(`[?&]${name}(=|&|$)`).test(query)
  const matches = (media) => matchMedia(media).matches
  const stored = (key) => {
    try {
      return localStorage.getItem(key)
    } catch {
      return null
    }
  }

  // in a desktop view the main process has already decided
  const desktop = window.quorix?.theme
  const theme = desktop ? null : stored('quorix-theme')
  const dark = desktop
    ? desktop.resolved === 'dark'
    : theme === 'dark' || (theme !== 'light' && matches('(prefers-color-scheme: dark)'))
  const contrast = desktop ? null : stored('quorix-contrast')
  const moreContrast = desktop
    ? desktop.contrast === true
    : contrast === 'more' || (contrast !== 'off' && matches('(prefers-contrast: more)'))

  root.setAttribute('data-theme', dark ? 'dark' : 'light')
  if (moreContrast) root.setAttribute('data-contrast', 'more')
  root.style.colorScheme = dark ? 'dark' : 'light'
  const ground = (colour) => {
    root.style.backgroundColor = colour
    // the body covers the root's
    root.style.setProperty('--ground', colour)
  }
  const surface = flag('tabbar') ? 'tabbar' : flag('present') ? 'stage' : 'app'
  ground(flag('tabpreview') ? 'transparent' : SURFACE_BG[surface][dark ? 1 : 0])

  // a presentation on a phone fills the screen and starts in the colour it had last time
  if (desktop || !flag('present') || /[?&]hide-ui=0/.test(query) || !matches('(pointer: coarse)')) return
  let colour = null
  try {
    const file = /[?&]file=([^&]*)/.exec(query)?.[1] ?? ''
    colour = localStorage.getItem(`quorix-present-bg:${decodeURIComponent(file)}`)
  } catch {}
  if (!/^#[0-9a-f]{6}$/i.test(colour ?? '')) colour = '#ffffff'
  ground(colour)
  const viewport = document.querySelector('meta[name="viewport"]')
  if (viewport && !viewport.content.includes('viewport-fit')) viewport.content += ', viewport-fit=cover'
  document.head.append(
    Object.assign(document.createElement('meta'), { name: 'theme-color', content: colour }),
  )
})()
