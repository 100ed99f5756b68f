/**
 * Shows a notification of the operating system. `onClickOrClose` is called with "notice" if the user clicks it. It is
 * called with null if the notification is closed or can't be shown.
 */
export function showNotification(title: string, body: string, onClickOrClose: (pick: string | null) => void) {
  const notice = new Notification(title, { body })
  let isOver = false
  const once = (pick: string | null) => {
    if (isOver) return
    isOver = true
    onClickOrClose(pick)
  }
  notice.addEventListener('click', () => {
    once('notice')
    notice.close()
  })
  for (const type of ['close', 'error']) notice.addEventListener(type, () => once(null))
}
