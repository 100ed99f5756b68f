import { getOrCreateSetupCode, setupCodeMessage } from './accounts/operators.ts'
import { migrateToPostgresAndBucket } from './move-to-servers.ts'
import { isLoopback, readSettings, SettingError } from './settings.ts'
import { startService } from './start.ts'

try {
  const settings = readSettings(process.env)
  if (process.argv[2] === 'move') {
    await migrateToPostgresAndBucket(settings)
    process.exit(0)
  }
  const service = await startService(settings)
  console.log(`Mirelo's cloud service is at ${service.origin}`)
  const code = await getOrCreateSetupCode(service)
  if (code) console.log(setupCodeMessage(code))
  if (!settings.origin && !isLoopback(settings.host))
    console.log('Letters and links lead to this address. MIRELO_CLOUD_ORIGIN names the one people use.')
  let isStopping = false
  const stop = () => {
    if (!isStopping) void service.stop().then(() => process.exit(0))
    isStopping = true
  }
  process.once('SIGINT', stop)
  // Use `on`, not `once`: if a whole process group is ended, SIGTERM arrives twice, directly and from the parent
  // process. Without a listener, the second signal would end this process before it has stopped properly.
  process.on('SIGTERM', stop)
} catch (error) {
  const { code, syscall } = error as NodeJS.ErrnoException
  const taken = code === 'EADDRINUSE'
  // If a setting is wrong, or the data folder or port can't be used, print only the error's message. Throw all other
  // errors.
  if (!syscall && !(error instanceof SettingError)) throw error
  console.error(
    taken
      ? 'Another program uses this address. MIRELO_CLOUD_PORT names another port.'
      : (error as Error).message,
  )
  process.exit(1)
}
