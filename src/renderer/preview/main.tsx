/** Starts the preview in a single HTML file, which also contains the previewed document. */
import { createRoot } from 'react-dom/client'
import '../design/base.css'
import { initLocale } from '../boot/locale.ts'
import PreviewRoute from './index.tsx'

await initLocale().catch(() => {})
createRoot(document.getElementById('root')!).render(<PreviewRoute />)
