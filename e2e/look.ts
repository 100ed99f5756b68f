/** Opens the application and takes a picture: `npx tsx e2e/look.ts [en|tr] [light|dark] [file]`. */
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startApplication } from './application.ts'

// outside the project unless somebody names another place, so that no commit takes it along
const [locale = 'en', theme = 'light', path = join(tmpdir(), 'mirelo.png')] = process.argv.slice(2)
const app = await startApplication({ settings: { locale, theme } })
await app.frame('tabbar')
await new Promise((done) => setTimeout(done, 2000))
await app.window.screenshot({ path })
console.log(app.output())
console.log(path)
await app.stop()
