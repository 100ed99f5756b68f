/** Starts the application and saves a screenshot: `npx tsx e2e/take-screenshot.ts [en|tr] [light|dark] [file]`. */
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startApplication } from './application.ts'

// The default path is outside the project, so that the screenshot can't be committed by mistake
const [locale = 'en', theme = 'light', path = join(tmpdir(), 'mirelo.png')] = process.argv.slice(2)
const app = await startApplication({ settings: { locale, theme } })
await app.frame('tabbar')
await new Promise((done) => setTimeout(done, 2000))
await app.window.screenshot({ path })
console.log(app.output())
console.log(path)
await app.stop()
