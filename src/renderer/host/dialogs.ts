import type { FolderChooserData, MessageBoxData } from '../../shared/page-messages.ts'

interface OpenDialog {
  id: number
  scrim: HTMLElement
  /** The frame that had the keyboard focus before the dialog opened. */
  before: HTMLElement | null
}

/**
 * Open dialogs, in the order in which they opened. Only the first one is visible; the others follow when it is closed.
 */
const openDialogs: OpenDialog[] = []

export const isDialogOpen = () => openDialogs.length > 0

function createElement<K extends keyof HTMLElementTagNameMap>(
  tag: K,
  className: string,
  content: string | Node[] = '',
): HTMLElementTagNameMap[K] {
  const element = document.createElement(tag)
  element.className = className
  if (typeof content === 'string') element.textContent = content
  else element.append(...content)
  return element
}

function openDialog(id: number, panel: HTMLElement, ariaLabel: string) {
  panel.role = 'alertdialog'
  panel.ariaModal = 'true'
  panel.ariaLabel = ariaLabel
  panel.tabIndex = -1
  const scrim = createElement('div', 'scrim', [panel])
  // a click next to the dialog must not take the keyboard focus from it
  scrim.addEventListener('mousedown', (event) => event.target === scrim && event.preventDefault())
  const active = document.activeElement
  openDialogs.push({ id, scrim, before: active instanceof HTMLIFrameElement ? active : null })
  scrim.hidden = openDialogs.length > 1
  document.body.append(scrim)
  window.focus()
}

export function closeDialog(id: number) {
  const index = openDialogs.findIndex((box) => box.id === id)
  const [box] = index === -1 ? [] : openDialogs.splice(index, 1)
  if (!box) return
  box.scrim.remove()
  const next = openDialogs[0]
  if (!next) return box.before?.focus({ preventScroll: true })
  next.before ??= box.before
  next.scrim.hidden = false
  next.scrim.querySelector<HTMLElement>('[data-first]')?.focus()
}

/**
 * Handles a dialog's keys. Tab stays inside the dialog, Escape cancels it, and Enter presses the main button, even if
 * the focus is on the dialog itself after a click on its text.
 */
function addDialogKeyHandler(panel: HTMLElement, onEscape: () => void) {
  panel.addEventListener('keydown', (event) => {
    if (event.key === 'Escape') onEscape()
    else if (event.key === 'Enter' && event.target === panel)
      panel.querySelector<HTMLElement>('[data-first]')?.click()
    else if (event.key !== 'Tab') return
    else {
      const stops = [...panel.querySelectorAll<HTMLElement>('button:not(:disabled), input')]
      const at = stops.indexOf(document.activeElement as HTMLElement)
      stops.at((at + (event.shiftKey ? -1 : 1)) % stops.length)?.focus()
    }
    event.preventDefault()
    event.stopPropagation()
  })
}

export function showMessageDialog(
  id: number,
  messageBox: MessageBoxData,
  onAnswer: (button: number) => void,
) {
  const choose = (button: number) => {
    closeDialog(id)
    onAnswer(button)
  }
  const buttons = messageBox.buttons.map((label, index) => {
    const button = createElement(
      'button',
      index === messageBox.defaultId ? 'button primary' : 'button',
      label,
    )
    if (index === messageBox.defaultId) button.dataset.first = ''
    button.addEventListener('click', () => choose(index))
    return button
  })
  const texts = [createElement('h1', '', messageBox.message)]
  if (messageBox.detail) texts.push(createElement('p', '', messageBox.detail) as never)
  // reversed, so that the main button is at the end, where users expect it
  const panel = createElement('div', 'box', [
    createElement('div', 'body', [
      createElement('span', `sign ${messageBox.type}`),
      createElement('div', 'texts', texts),
    ]),
    createElement('div', 'buttons', [...buttons].reverse()),
  ])
  addDialogKeyHandler(panel, () => choose(messageBox.cancelId))
  openDialog(id, panel, messageBox.message)
  if (openDialogs[0]?.id === id) buttons[messageBox.defaultId]?.focus()
}

type FolderAnswer = { path: string | null; open: boolean; make?: string }

/**
 * Whether the user reached the current folder through "..". The ".." of this folder is at the same position as the
 * previous one, so a double click may go up two levels.
 */
let wentUp = false

/**
 * Shows a dialog to choose a folder. The main process provides the subfolders. When the user opens one of them, the
 * main process calls this function again with the same id, which updates the dialog.
 */
export function showOrUpdateFolderChooser(
  id: number,
  data: FolderChooserData,
  onAnswer: (answer: FolderAnswer) => void,
) {
  const known = openDialogs.find((box) => box.id === id)
  // keep the name that the user has typed, so that they can correct it if it was refused
  const before = known?.scrim.querySelector('input')?.value
  const row = (name: string, path: string, isUp = false) => {
    const button = createElement('button', isUp ? 'folder up' : 'folder', name)
    button.addEventListener('click', ({ detail }) => {
      // ignore the second click of a double click: it would open an entry of the folder that the first click has just
      // opened
      if (detail > 1 && !(isUp && wentUp)) return
      wentUp = isUp
      onAnswer({ path, open: true })
    })
    return button
  }
  const list = createElement('div', 'folders', [
    ...(data.parent === null ? [] : [row('..', data.parent, true)]),
    ...data.folders.map((name) => row(name, `${data.path}/${name}`)),
  ])
  const finish = (path: string | null) => {
    closeDialog(id)
    onAnswer({ path, open: false })
  }
  const name = createElement('input', 'field')
  name.placeholder = data.newFolder
  name.ariaLabel = data.newFolder
  name.spellcheck = false
  const cancel = createElement('button', 'button', data.cancel)
  cancel.addEventListener('click', () => finish(null))
  const choose = createElement('button', 'button primary', data.button)
  choose.dataset.first = ''
  // If the user has typed a name, the main process creates a folder with this name. The dialog stays open until then.
  const typed = () => name.value.trim()
  choose.addEventListener('click', () =>
    typed() ? onAnswer({ path: data.path, open: false, make: typed() }) : finish(data.path),
  )
  name.addEventListener('keydown', (event) => {
    if (event.key === 'Enter' && typed()) onAnswer({ path: data.path, open: true, make: typed() })
  })
  const panel = createElement('div', 'box wide', [
    createElement('h1', '', data.title),
    // The line runs from right to left, so that a long path is cut off at its beginning. `bdi` keeps the path itself
    // readable.
    createElement('div', 'path', [createElement('bdi', '', data.path)]),
    list,
    ...(data.problem ? [createElement('p', 'problem', data.problem)] : []),
    createElement('div', 'buttons', [name, cancel, choose]),
  ])
  addDialogKeyHandler(panel, () => finish(null))
  if (known) {
    known.scrim.replaceChildren(panel)
    panel.tabIndex = -1
  } else openDialog(id, panel, data.title)
  if (data.problem && before) {
    name.value = before
    return name.focus()
  }
  choose.focus()
}
