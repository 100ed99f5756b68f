import { endAll } from './ends.ts'

/** What ends each file's services; null once the file was closed. */
const files = new WeakMap<object, (() => void)[] | null>()

/**
 * A service of an open file, made when somebody first asks for it and ended with the file:
 *
 *     export const variablesOf = perFile((ed: EditorController) => new VariableIndex(ed))
 *
 * It may ask for others while it is made: they are ended after it. `make` names what it needs of the file, so that a
 * test gives it just that: `variablesOf({ engine })`. Without `dispose` it is simply forgotten.
 */
export function perFile<File extends object, Service extends object & { dispose?(): void }>(
  make: (file: File) => Service,
): (file: File) => Service {
  const made = new WeakMap<File, Service>()
  return (file) => {
    const known = made.get(file)
    if (known) return known
    const service = make(file)
    made.set(file, service)
    const end = () => service.dispose?.()
    const ends = files.get(file)
    // a late answer may ask after the file was closed: nobody else would end what it gets
    if (ends === null) end()
    else if (ends) ends.push(end)
    else files.set(file, [end])
    return service
  }
}

/** Ends a file's services, the last made first. */
export function endServices(file: object): void {
  const ends = files.get(file)
  files.set(file, null)
  if (ends) endAll(ends)
}
