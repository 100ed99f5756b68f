import { TabBarApp } from './TabBarApp.tsx'
import { TabPreviewApp } from './TabPreviewApp.tsx'

/** The window's strip of tabs, or the card that hangs below it. */
export default new URLSearchParams(location.search).has('tabpreview') ? TabPreviewApp : TabBarApp
