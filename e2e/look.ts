/** Opens the application and takes a picture: `npx tsx e2e/look.ts [en|tr] [light|dark] [file]`. */
import { startApplication } from './application.ts'

const [locale = 'en', theme = 'light', path = 'application.png'] = process.argv.slice(2)
const app = await startApplication({ settings: { locale, theme } })
await app.frame('tabbar')
await new Promise((done) => setTimeout(done, 2000))
await app.window.screenshot({ path })
console.log(app.output())
await app.stop()
