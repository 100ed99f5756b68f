/*
 * Checks the lifetime of per-file services by logging each creation as `+name` and each disposal
 * as `-name`. Services are cached per file object, and disposal runs through them in reverse order
 * of creation.
 */
import { expect, test, vi } from 'vitest'
import { disposeServices, perFileService } from './file-services.ts'

test('a file has one instance of each service, which is created on request and ended before those that it uses', () => {
  const told: string[] = []
  const service = (name: string) => {
    told.push(`+${name}`)
    return {
      dispose() {
        told.push(`-${name}`)
        // Fails after logging, to show that `people a` is still disposed of and the error is
        // logged once.
        if (name === 'comments') throw new Error('one that fails keeps no other')
      },
    }
  }
  const people = perFileService(({ key }: { key: string }) => service(`people ${key}`))
  const comments = perFileService((file: { key: string }) => {
    people(file)
    return service('comments')
  })
  const late = perFileService(() => service('late'))
  const [file, other] = [{ key: 'a' }, { key: 'b' }]
  expect(comments(file)).toBe(comments(file))
  expect(people(other)).not.toBe(people(file))
  expect(told.splice(0)).toEqual(['+people a', '+comments', '+people b'])

  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  disposeServices(file)
  expect(told.splice(0)).toEqual(['-comments', '-people a'])
  expect(logged).toHaveBeenCalledOnce()
  disposeServices(file)
  // After closing, a service is created and ended at once, but stays cached, so the second call
  // creates nothing.
  expect(late(file)).toBe(late(file))
  expect(told).toEqual(['+late', '-late'])
})
