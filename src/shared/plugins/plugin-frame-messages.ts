/** Messages from the frame that contains a plugin's page to the editor. */
export type MessageFromPluginFrame =
  /**
   * A message from the plugin. The editor confirms each one with `taken`, and only a limited number can be unconfirmed.
   */
  | { t: 'message'; origin: string; data: unknown }
  /** The user has clicked an external link. `again` means that the same click has already opened one. */
  | { t: 'open'; url: string; again: boolean }

/** Messages from the editor to the frame. */
export type MessageToPluginFrame = { t: 'message'; data: unknown } | { t: 'taken' }
