/*
 * Checks which work `flush` waits for under different reasons. The first test logs saves and
 * finished work in one list, so the order of its entries proves the sequence. The second reads the
 * engine's `vectorEdit` after each flush.
 */
import { expect, test } from 'vitest'
import { documentOf, layer } from '../../../../engine/fixture.ts'
import { createTestEditor } from './fixture.ts'

test('closing the file while a photo loads saves everything else first, then the photo', async () => {
  const ed = await createTestEditor(documentOf() as never)
  const said: string[] = []
  ed.beforeFlush.add(async (why) => void said.push(why))
  let arrive = () => {}
  const photo = new Promise<void>((done) => {
    arrive = done
  })
  void ed.trackLoading(photo.then(() => void said.push('photo')))
  // Awaiting this here would hang, because the photo settles only once `arrive` is called below.
  const left = ed.flush('leave').then(() => said.push('left'))
  await expect.poll(() => said).toEqual(['leave'])
  // hiding the page doesn't wait for the photo
  await ed.flush('hide')
  arrive()
  await left
  // The second `leave` is the save that `flush` repeats after the photo has settled.
  expect(said).toEqual(['leave', 'hide', 'photo', 'leave', 'left'])

  // closing also waits for a running export
  said.length = 0
  void ed.trackExport(new Promise((done) => setTimeout(done, 20)).then(() => void said.push('saved')))
  await ed.flush('leave', () => void said.push('works'))
  // `works` appears once, as a single round of waiting settles the export.
  expect(said).toEqual(['leave', 'works', 'saved', 'leave'])
  ed.dispose()
})

test('closing the file finishes the path being drawn, hiding the page doesn’t', async () => {
  const ed = await createTestEditor(documentOf(layer('1:1', '0:1', '!', { type: 'VECTOR' })) as never)
  const { engine } = ed
  engine.startVectorEdit('1:1')
  await ed.flush('hide')
  expect(engine.vectorEdit).not.toBeNull()
  await ed.flush('leave')
  expect(engine.vectorEdit).toBeNull()
  ed.dispose()
})
