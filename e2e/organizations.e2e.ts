import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Application, waitUntil } from './application.ts'
import { CloudProcess, startApplicationAsUser } from './cloud-users.ts'
import { openEditor } from './editor.ts'

const cloud = new CloudProcess()

let ada: Application
let ben: Application
beforeAll(() => cloud.start())
afterAll(async () => {
  await Promise.all([ada?.stop(), ben?.stop()])
  await cloud.stop()
})

const homeOf = (app: Application) => app.frame('files')
const switchToSpace = async (app: Application, name: string) => {
  const home = await homeOf(app)
  await home.locator('.home-space').click()
  await home.getByRole('menuitemradio', { name }).click()
}
const waitForItem = async (app: Application, name: string) =>
  (await homeOf(app)).getByRole('option', { name }).waitFor()

test('members of an organisation share its folders and files, also while the service is unavailable', async () => {
  ;[ada, ben] = await Promise.all([
    startApplicationAsUser('Ada', cloud.origin),
    startApplicationAsUser('Ben', cloud.origin),
  ])
  let home = await homeOf(ada)
  await ada.command('file.new')
  await waitUntil('her file', async () => (await ada.state()).windows[0].state.tabs[0])
  await ada.window.keyboard.press('Control+w')
  await waitUntil('Home', async () => (await ada.state()).windows[0].state.tabs.length === 0)

  // Ada creates an organisation with a team and a folder, and invites Ben
  home = await homeOf(ada)
  for (const name of ['First try', 'Studio']) {
    await home.locator('.home-space').click()
    await home.getByRole('menuitem', { name: 'Create organization…' }).click()
    await home.getByRole('textbox', { name: 'Organization name' }).fill(name)
    await home.getByRole('dialog').getByRole('button', { name: 'Create organization' }).click()
    await home.locator('.home-space', { hasText: name }).waitFor()
  }
  await home.getByRole('button', { name: 'New team' }).first().click()
  await home.getByRole('textbox', { name: 'Team name' }).fill('Brand')
  await home.getByRole('dialog').getByRole('button', { name: 'Create team' }).click()
  await home.getByRole('heading', { name: 'Brand' }).waitFor()
  for (const name of ['Spring', 'Archive']) {
    await home.getByRole('button', { name: 'New folder' }).first().click()
    await home.getByRole('textbox', { name: 'Folder name' }).fill(name)
    await home.getByRole('button', { name: 'Create folder' }).click()
    await waitForItem(ada, name)
  }
  await home.getByRole('tab', { name: 'Members' }).click()
  await home.getByRole('textbox', { name: 'Email' }).fill('ben@example.com')
  await home.getByRole('button', { name: 'Invite' }).click()
  await home.getByText('ben@example.com', { exact: true }).waitFor()

  // Ben already sees the organisation when Ada adds her own file
  const his = await homeOf(ben)
  await expect
    .poll(async () => {
      await his.locator('.home-space').click()
      const count = await his.getByRole('menuitemradio', { name: 'Studio' }).count()
      if (count === 0) await his.locator('body').press('Escape')
      return count
    })
    .toBe(1)
  await his.getByRole('menuitemradio', { name: 'Studio' }).click()
  await his.getByRole('button', { name: 'Brand' }).click()
  await his.getByRole('option', { name: 'Spring' }).dblclick()
  await his.getByText('This folder is empty').waitFor()
  await switchToSpace(ada, 'My team')
  await home.getByRole('option', { name: 'Untitled' }).click({ button: 'right' })
  await home.getByRole('menuitem', { name: 'Move to folder…' }).click()
  await home.getByRole('dialog').getByRole('option', { name: 'Spring' }).dblclick()
  await waitForItem(ben, 'Untitled')
  await his.getByRole('option', { name: 'Untitled' }).dblclick()
  await waitUntil(
    'the file at Ben’s',
    async () => (await ben.state()).windows[0].state.tabs[0]?.status === 'ready',
  )
  await ben.window.keyboard.press('Control+w')
  await waitUntil('Home', async () => (await ben.state()).windows[0].state.tabs.length === 0)

  // without the service Ben's Home still lists the folder, also after a restart
  await cloud.kill()
  await ben.end('quit')
  ben = await ben.restart()
  await (await homeOf(ben)).getByRole('button', { name: 'Brand' }).click()
  await waitForItem(ben, 'Spring')
  await waitForItem(ben, 'Untitled')

  // when Ada moves a file, it also moves in Ben's open list
  await cloud.start()
  await switchToSpace(ada, 'Studio')
  await home.getByRole('option', { name: 'Untitled' }).click({ button: 'right' })
  await home.getByRole('menuitem', { name: 'Move to…' }).click()
  await home.getByRole('dialog').getByRole('option', { name: 'Archive' }).dblclick()
  await home.getByText('Moved to Archive').waitFor()
  const bens = await homeOf(ben)
  await bens.getByRole('option', { name: 'Archive' }).dblclick()
  await waitForItem(ben, 'Untitled')

  // an open draft can be moved to the same folders while it is being edited
  const poster = await openEditor(ada, 'Poster')
  await poster.page.getByRole('button', { name: 'Edit file menu' }).click()
  await poster.page.getByRole('menuitem', { name: 'Move to folder…' }).click()
  const places = poster.page.getByRole('dialog')
  await places.getByText('Studio / Brand / Archive').click()
  await places.getByRole('button', { name: 'Move', exact: true }).click()
  await waitForItem(ben, 'Poster')
  await poster.waitUntilSaved()
  await ada.window.keyboard.press('Control+w')
  await waitUntil('Home again', async () => (await ada.state()).windows[0].state.tabs.length === 0)

  // a new policy covers the organisation's pages at once, until each user has accepted it
  const press = (name: string) => home.getByRole('button', { name, exact: true }).last().click()
  await press('Admin')
  await home.getByRole('tab', { name: 'Settings' }).click()
  await home.getByRole('switch', { name: 'Zezarizeri+' }).click()
  await press('Change: Internal policies')
  await press('New policy')
  await home.getByRole('textbox', { name: 'Title' }).fill('Confidential work')
  await home.getByRole('textbox', { name: 'Policy text' }).fill('What you see here stays here.')
  await press('Create policy')
  await home.getByText('Policy created').waitFor()
  await bens.getByText('Agree to Studio’s policies to go on.').waitFor()
  await bens.getByRole('button', { name: 'Agree' }).click()
  await waitForItem(ben, 'Untitled')

  // The admin continues in the console. Ben is a guest, since he was only invited to a team. To become a member he must
  // accept an invitation
  await home.locator('.ds-scrim').press('Escape')
  await home.getByRole('tab', { name: 'People', exact: true }).click()
  const row = home.locator('[data-row]', { hasText: 'ben@example.com' })
  await row.hover()
  await row.locator('.admin-row-menu').click()
  await home.getByRole('menuitem', { name: 'Make member' }).click()
  await row.getByText('Invited').waitFor()
  await bens.getByRole('button', { name: /^Notifications/ }).click()
  const invitation = bens.locator('.home-news-item', { hasText: 'Invited you to join the organization' })
  await invitation.getByRole('button', { name: 'Join', exact: true }).click()
  await row.getByText('Invited').waitFor({ state: 'detached' })
})
