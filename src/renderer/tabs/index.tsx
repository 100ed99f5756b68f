import type { ComponentType } from 'react'

/** The pages around the files: the window's strip of tabs, the card below it, and a tab that waits. */
const flags = new URLSearchParams(location.search)
const page: ComponentType = flags.has('tabpreview')
  ? (await import('./TabPreviewApp.tsx')).TabPreviewApp
  : flags.has('newtab')
    ? (await import('./NewTabApp.tsx')).NewTabApp
    : (await import('./TabBarApp.tsx')).TabBarApp

export default page
