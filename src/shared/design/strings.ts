/** The controls' own texts in English; show them through `t`. */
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
