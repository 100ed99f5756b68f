import { defineService } from '../service.ts'
import { PersonalPlugins } from './personal.ts'

export const plugins = defineService({
  name: 'plugins',
  open(place, tell) {
    const own = new PersonalPlugins(place.record('plugins'))
    own.events.on(tell)
    return own
  },
  calls: (own) => own.api(),
})
