/** English texts of the user interface's controls. Translate them with `t` before showing them. */
export const STRINGS = {
  mixed: 'Mixed',
  rename: 'Rename',
  search: 'Search',
  clear: 'Clear',
  dismiss: 'Dismiss',
  close: 'Close',
  expand: 'Expand',
  collapse: 'Collapse',
  toggleLocking: 'Toggle locking',
  toggleVisibility: 'Toggle visibility',
  unsaved: 'Unsaved changes',
  loading: 'Loading',
  restartToUpdate: 'Restart to update',
  checkingForUpdates: 'Checking for updates…',
  downloadingUpdate: 'Downloading update',
} as const
