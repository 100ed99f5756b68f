/** The whole viewer as one file: what it shows stands in the same page. */
import { createRoot } from 'react-dom/client'
import '../design/base.css'
import { initLocale } from '../boot/locale.ts'
import PreviewRoute from './index.tsx'

await initLocale().catch(() => {})
createRoot(document.getElementById('root')!).render(<PreviewRoute />)
