/** The fields that Dev Mode may write and undo while the user can't edit the file. */
export const DEV_FIELDS: ReadonlySet<string> = new Set([
  'pluginData',
  'pluginRelaunchData',
  'sectionStatusInfo',
  'annotations',
  'annotationCategories',
  'annotationMeasurements',
])
