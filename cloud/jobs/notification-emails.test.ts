/*
 * Checks who gets an email about notifications, when, and with what text. The mail engine is
 * replaced by one that collects emails in `letters`, and `recipientsAfter` moves the clock, calls
 * `sendDueEmails` directly and reads the names from the addresses. The tests share the cloud, its
 * people and the clock, which only moves forward, so their order matters for the times of day.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import {
  type NotificationPage,
  DEFAULT_NOTIFICATION_PREFS as USUAL,
} from '../../src/shared/notifications/notification-types.ts'
import type { Email } from '../engines/mail.ts'
import { type Person, startTestCloud, type TestCloud } from '../testing/service.ts'
import { sendDueEmails } from './notification-emails.ts'

const DAY = 24 * 60 * 60_000
let cloud: TestCloud
const letters: Email[] = []
beforeAll(async () => {
  cloud = await startTestCloud()
  // Some users get one email a day, at 6:00. Start at midnight, so that the result doesn't depend on when the tests
  // run.
  cloud.service.faults.ahead = DAY - (cloud.service.now() % DAY)
  cloud.service.mail = { send: async (letter) => void letters.push(letter) }
})
afterAll(() => cloud.stop())

const ANCHOR = { pageId: '0:1', x: 1, y: 2, nodeId: null, offset: null }
/**
 * The editor mentions the viewer and the owner, so both are notified. Without a `threadId`, the
 * comment starts a thread that goes by the comment's own id.
 */
const addComment = (key: string, id: string, message: string, threadId: string | null = null) =>
  cloud.call('editor', 'POST /files/:key/comments', {
    params: { key },
    body: {
      id,
      threadId,
      message,
      mentions: [cloud.people.viewer.id, cloud.people.owner.id],
      anchor: ANCHOR,
    },
  })
/**
 * Sends the complete preferences, so whatever isn't passed goes back to its default.
 */
const setEmailPreferences = (who: Person, email: Partial<typeof USUAL.email>) =>
  cloud.call(who, 'PUT /notifications/prefs', { body: { ...USUAL, email: { ...USUAL.email, ...email } } })
/** Moves the clock forward and returns who gets an email. */
async function recipientsAfter(minutes: number) {
  // The minutes add up over calls: 9 and then 2 make 11, just past the ten minutes that a mention
  // waits.
  cloud.service.faults.ahead += minutes * 60_000
  letters.length = 0
  await sendDueEmails(cloud.service)
  return letters.map(({ to }) => to.split('@')[0]).sort()
}

it('sends one email about mentions that weren’t read within ten minutes, in the user’s language', async () => {
  const key = await cloud.addFile({ name: 'Plan' })
  // The device's language header makes Turkish the viewer's language, which the subject below
  // depends on.
  await cloud.call('viewer', 'POST /devices', {
    body: { installationId: 'viewers-computer-1234' },
    headers: { 'accept-language': 'tr' },
  })
  await addComment(key, 'c_first1', 'Is this\nwide enough?')
  expect(await recipientsAfter(9)).toEqual([])
  // Users who have read the thread in the file get no email about it.
  await cloud.call('owner', 'POST /files/:key/comments/read', {
    params: { key },
    body: { threadIds: ['c_first1'], read: true },
  })
  expect((await cloud.call('owner', 'GET /notifications')).json.unread).toBe(0)
  expect(await recipientsAfter(2)).toEqual(['viewer'])
  expect(letters[0]!.subject).toBe('editor: Senden bahsetti · Plan')
  expect(letters[0]!.text).toContain('“Is this wide enough?”')
  expect(letters[0]!.text).toContain(`${cloud.service.origin}/f/${key}#comment-c_first1`)
  // Sending clears the time at which an email is due, so the same mention isn't found again.
  expect(await recipientsAfter(60)).toEqual([])
})

it('sends emails about requests immediately, follows the user’s settings, and tries again after an error', async () => {
  const key = await cloud.addFile({ name: 'Plan', link_access: 'viewer' })
  // The editor shouldn't get an email about the access request below, and the viewer should get
  // theirs only once a day.
  await setEmailPreferences('editor', { invites: 'none' })
  await setEmailPreferences('viewer', { digest: true })
  await addComment(key, 'c_second', 'Look')
  await cloud.call('stranger', 'POST /files/:key/requests', { params: { key } })
  const { mail } = cloud.service
  cloud.service.mail = { send: () => Promise.reject(new Error('no route')) }
  cloud.service.settings.printLine = () => {}
  // The owner's email about the request is due at once but fails, so it is put off by ten minutes.
  expect(await recipientsAfter(0)).toEqual([])
  cloud.service.mail = mail
  // After 11 minutes both the second attempt for the request and the mention are due, and one
  // email covers them. The clock is at about 1:22, as the first test used 71 minutes, so the
  // viewer's daily email at 6:00 is still to come.
  expect(await recipientsAfter(11)).toEqual(['owner'])
  expect(letters[0]!.subject).toBe('2 new notifications')
  expect(await recipientsAfter(24 * 60)).toEqual(['viewer'])
})

it('sends no email about a deleted file, because it can’t check who had access', async () => {
  const key = await cloud.addFile({ name: 'Plan' })
  await addComment(key, 'c_third1', 'Hidden')
  // With the member rows gone before the file is deleted, nothing is left that shows who could
  // open it.
  await cloud.service.db.all('DELETE FROM members WHERE file_key = $1', [key])
  await cloud.deleteFile('owner', key)
  expect(await recipientsAfter(11)).toEqual([])
  const { items } = (await cloud.call('viewer', 'GET /notifications')).json as NotificationPage
  // Whatever the list still holds about the file must reveal neither its name nor the comment.
  expect(JSON.stringify(items.filter(({ fileKey }) => fileKey === key))).not.toMatch(/Plan|Hidden/)
})
