import { runCleanups } from './run-cleanups.ts'

/** For each open file, the functions that end its services. Null once the file has been closed. */
const cleanupsByFile = new WeakMap<object, (() => void)[] | null>()

/**
 * Declares a service of an open file. The service is created when it is first requested, and ends with the file:
 *
 *     export const variablesOf = perFileService((ed: EditorController) => new VariableIndex(ed))
 *
 * While it is created, it may request other services; those end after it. `create` should only take what it needs of
 * the file, so that a test can pass just that: `variablesOf({ engine })`. A service without `dispose` is just
 * forgotten.
 */
export function perFileService<File extends object, Service extends object & { dispose?(): void }>(
  create: (file: File) => Service,
): (file: File) => Service {
  const made = new WeakMap<File, Service>()
  return (file) => {
    const known = made.get(file)
    if (known) return known
    const service = create(file)
    made.set(file, service)
    const end = () => service.dispose?.()
    const ends = cleanupsByFile.get(file)
    // A late response may request a service after the file was closed. Nothing would end that service, so end it now.
    if (ends === null) end()
    else if (ends) ends.push(end)
    else cleanupsByFile.set(file, [end])
    return service
  }
}

/** Ends a file's services, the most recently created first. */
export function disposeServices(file: object): void {
  const ends = cleanupsByFile.get(file)
  cleanupsByFile.set(file, null)
  if (ends) runCleanups(ends)
}
