import type { ComponentType } from 'react'

/** Chooses the page by the URL's parameters: the preview card below a tab, an empty new tab, or the tab strip. */
const flags = new URLSearchParams(location.search)
const page: ComponentType = flags.has('tabpreview')
  ? (await import('./TabPreviewApp.tsx')).TabPreviewApp
  : flags.has('newtab')
    ? (await import('./NewTabApp.tsx')).NewTabApp
    : (await import('./TabBarApp.tsx')).TabBarApp

export default page
