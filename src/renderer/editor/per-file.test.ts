/*
 * Checks the life of per-file services through one shared log, in which '+' marks a creation and
 * '-' an end.
 */
import { expect, test, vi } from 'vitest'
import { endServices, perFile } from './per-file.ts'

test('a file has one instance of each service, which is created on request and ended before those that it uses', () => {
  const told: string[] = []
  const service = (name: string) => {
    told.push(`+${name}`)
    return {
      dispose() {
        told.push(`-${name}`)
        if (name === 'comments') throw new Error('one that fails keeps no other')
      },
    }
  }
  const people = perFile(({ key }: { key: string }) => service(`people ${key}`))
  const comments = perFile((file: { key: string }) => {
    people(file)
    return service('comments')
  })
  const late = perFile(() => service('late'))
  const [file, other] = [{ key: 'a' }, { key: 'b' }]
  expect(comments(file)).toBe(comments(file))
  expect(people(other)).not.toBe(people(file))
  // Emptying the log lets the next check see new events alone.
  expect(told.splice(0)).toEqual(['+people a', '+comments', '+people b'])

  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  endServices(file)
  expect(told.splice(0)).toEqual(['-comments', '-people a'])
  expect(logged).toHaveBeenCalledOnce()
  // The file is already closed, so this adds nothing to the log.
  endServices(file)
  // Even a service that was ended at once stays cached, hence a single '+late'.
  expect(late(file)).toBe(late(file))
  expect(told).toEqual(['+late', '-late'])
})
