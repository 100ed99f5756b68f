import { runCleanups } from './run-cleanups.ts'

/** For each open file, the functions that end its services. Null once the file has been closed. */
const cleanupsByFile = new WeakMap<object, (() => void)[] | null>()

/**
 * Declares a service of an open file, for example `const variablesOf = perFileService((ed: EditorController) => new
 * VariableIndex(ed))`. The first call of `variablesOf(ed)` creates the service, and closing the file disposes of it.
 * - `create` may request other services of the file. They are disposed of after this one.
 * - `create` should use as little of the file as possible, so that a test can pass just that: `variablesOf({ engine
 *   })`.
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
    // A late response may request a service after the file was closed. Nothing would dispose of it later, so do that
    // now.
    if (ends === null) end()
    else if (ends) ends.push(end)
    else cleanupsByFile.set(file, [end])
    return service
  }
}

/** Disposes of a file's services. The most recently created one comes first, because it may use the older ones. */
export function disposeServices(file: object): void {
  const ends = cleanupsByFile.get(file)
  cleanupsByFile.set(file, null)
  if (ends) runCleanups(ends)
}
