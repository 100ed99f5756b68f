import { EnvHttpProxyAgent, setGlobalDispatcher } from 'undici'
import { directHosts } from '../shared/cloud/proxies.ts'

// A program of its own: only who has a proxy loads it. From then on this process's requests go through those that its
// environment names.
setGlobalDispatcher(new EnvHttpProxyAgent({ noProxy: directHosts() }))
