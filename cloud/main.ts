import { readSettings, SettingError } from './settings.ts'
import { startService } from './start.ts'

try {
  const service = await startService(readSettings(process.env))
  console.log(`Mirelo's cloud service is at ${service.origin}`)
  if (service.setupCode)
    console.log(`Set-up code: ${service.setupCode}\nWhoever signs up with it runs the service.`)
  const stop = () => service.stop().then(() => process.exit(0))
  process.once('SIGINT', stop)
  process.once('SIGTERM', stop)
} catch (error) {
  const taken = (error as NodeJS.ErrnoException).code === 'EADDRINUSE'
  if (!taken && !(error instanceof SettingError)) throw error
  console.error(
    taken
      ? 'Another program uses this address. MIRELO_CLOUD_PORT names another port.'
      : (error as Error).message,
  )
  process.exit(1)
}
