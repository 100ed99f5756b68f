/*
 * Tests the download of pasted images with a real web client, engine and document, and fakes only
 * the network, the browser storage and the editor around them. `service` answers the client's
 * requests and records their URLs, while `editor` collects the interface state and the announced
 * hashes. The first test follows a paste from the connection prompt to the rewritten fill. The
 * second maps refusals of the service to either a new prompt or a toast.
 */
import { expect, test } from 'vitest'
import { documentOf, layer, testEngine } from '../../../../../engine/fixture.ts'
import { decodeMessage } from '../../../../shared/schema/index.ts'
import { currentToast, dismissToast } from '../../../design/index.ts'
import { createWebVuzirClient } from '../../../vuzir/client.ts'
import type { EditorController } from '../../controller/controller.ts'
import { createMemoryImageStore } from '../../source/image-store.ts'
import { type ConnectPrompt, downloadPastedImages } from './pasted-images.ts'

/**
 * Two hashes of 40 hexadecimal digits. The service knows only `found`.
 */
const [found, lost] = ['a'.repeat(40), 'b'.repeat(40)]
/**
 * Starts with the eight-byte PNG signature, by which the image type can be detected.
 */
const PNG = new Uint8Array([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a, 0, 0, 0, 0])
const bytesOf = (hash: string) => Uint8Array.from(hash.match(/../g)!, (digits) => Number.parseInt(digits, 16))

/**
 * Passing a `refusal` affects only the request for the image list. The account request still
 * succeeds, so a client can connect first and be refused afterwards.
 */
function service(refusal: Response | null) {
  const asked: string[] = []
  const answer = async (url: string | URL | Request) => {
    asked.push(String(url))
    if (String(url).endsWith('/v1/me')) return Response.json({ handle: 'ada', email: 'ada@example.com' })
    if (String(url).endsWith('/images'))
      return refusal ?? Response.json({ meta: { images: { [found]: 'https://pictures.test/1' } } })
    // Any other URL is taken for a picture and gets the same PNG bytes.
    return new Response(PNG)
  }
  return {
    asked,
    client: createWebVuzirClient(memoryStorage(), { api: 'https://vuzir.test', fetch: answer }),
  }
}

function memoryStorage(): Storage {
  const items = new Map<string, string>()
  return {
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, value: string) => void items.set(key, value),
    removeItem: (key: string) => void items.delete(key),
  } as Storage
}

/**
 * Builds just the parts of an editor that the download uses. The image fill sits in a style
 * override of the text, not in the layer's own fills, so replacing its hash requires a search
 * through nested values.
 */
function editor() {
  const paint = { type: 'IMAGE', image: { hash: found } }
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', {
        type: 'TEXT',
        textData: {
          characters: 'a',
          characterStyleIDs: [1],
          styleOverrideTable: [{ styleID: 1, fillPaints: [paint] }],
        },
      } as never),
    ),
  )
  const state: { vuzirConnect?: ConnectPrompt } = {}
  const arrived: string[] = []
  const ed = {
    engine,
    // The document counts as free at once, so hashes are replaced without a wait.
    whenFree: async () => true,
    images: {
      store: createMemoryImageStore(),
      handleArrivedImages: (hashes: string[]) => void arrived.push(...hashes),
    },
    ui: { set: (patch: object) => Object.assign(state, patch) },
  } as unknown as EditorController
  return { ed, engine, state, arrived }
}

test('downloads pasted images once the user has entered a token, and updates the fills that use them', async () => {
  const { ed, engine, state, arrived } = editor()
  const { client, asked } = service(null)
  await downloadPastedImages(ed, 'file', [found, lost], client)
  // Without a token, the client knows that it isn't connected and sends no request.
  expect(asked).toEqual([])
  expect(state.vuzirConnect!.pending.count).toBe(2)
  expect(await client.connect('x'.repeat(20))).toMatchObject({ ok: true })
  expect(await state.vuzirConnect!.pending.run()).toEqual({ ok: true, brought: 1, missing: 1 })

  // The hash of the downloaded image differs from the requested hash, so the image is stored under its actual hash.
  const [kept] = arrived
  // The new hash comes first, then the requested one that it replaces. `lost` never arrived, so it
  // isn't announced.
  expect(arrived).toEqual([kept, found])
  expect(await ed.images.store!.get(kept!)).toEqual(PNG)
  const text = decodeMessage(engine.encodeDocumentKiwi()).nodeChanges!.find(({ type }) => type === 'TEXT')!
  const [paint] = text.textData!.styleOverrideTable![0]!.fillPaints!
  expect(paint!.image!.hash).toEqual(bytesOf(kept!))
  // The image is now in the store under `kept`, so a second paste must end before it reaches the
  // network.
  const before = asked.length
  await downloadPastedImages(ed, 'file', [kept!], client)
  expect(asked).toHaveLength(before)
})

test('asks for another token if that may help, and shows other errors', async () => {
  // Each row holds the HTTP status, the reason expected in the prompt, and part of the expected
  // toast. A null means that there should be no prompt, or that no message is checked.
  for (const [status, reason, message] of [
    [403, 'no-access', null],
    [401, 'invalid-token', null],
    [404, null, 'Vuzir couldn’t find the file'],
    [429, null, 'too many requests'],
  ] as const) {
    const { ed, state } = editor()
    const { client } = service(new Response('{}', { status }))
    await client.connect('x'.repeat(20))
    await downloadPastedImages(ed, 'file', [found], client)
    expect(state.vuzirConnect?.reason ?? null).toBe(reason)
    const toast = currentToast()
    if (message) expect(toast!.message).toContain(message)
    // Toasts are shared between the cases, so one left open could be read by the next.
    if (toast) dismissToast(toast.id)
  }
})
