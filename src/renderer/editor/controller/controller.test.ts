import { expect, test } from 'vitest'
import { documentOf, layer } from '../../../../engine/fixture.ts'
import { testEditor } from './fixture.ts'

test('who leaves while a photo is read has all else stored at once, and the photo once it stands', async () => {
  const ed = await testEditor(documentOf() as never)
  const said: string[] = []
  ed.beforeFlush.add(async (why) => void said.push(why))
  let arrive = () => {}
  const photo = new Promise<void>((done) => {
    arrive = done
  })
  void ed.arriving(photo.then(() => void said.push('photo')))
  const left = ed.flush('leave').then(() => said.push('left'))
  await expect.poll(() => said).toEqual(['leave'])
  // whoever only looks elsewhere waits for nothing
  await ed.flush('hide')
  arrive()
  await left
  expect(said).toEqual(['leave', 'hide', 'photo', 'leave', 'left'])

  // so has who asked for an export
  said.length = 0
  void ed.exporting(new Promise((done) => setTimeout(done, 20)).then(() => void said.push('saved')))
  await ed.flush('leave', () => void said.push('works'))
  expect(said).toEqual(['leave', 'works', 'saved', 'leave'])
  ed.dispose()
})

test('who leaves is done with the path in hand, and who only looks elsewhere goes on with it', async () => {
  const ed = await testEditor(documentOf(layer('1:1', '0:1', '!', { type: 'VECTOR' })) as never)
  const { engine } = ed
  engine.startVectorEdit('1:1')
  await ed.flush('hide')
  expect(engine.vectorEdit).not.toBeNull()
  await ed.flush('leave')
  expect(engine.vectorEdit).toBeNull()
  ed.dispose()
})
