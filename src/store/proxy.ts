import { EnvHttpProxyAgent, setGlobalDispatcher } from 'undici'
import { hostsWithoutProxy } from '../shared/cloud/proxies.ts'

// Sends all of this process's requests through the proxies that its environment variables name. This is a separate
// script, so that it is only loaded if there is a proxy.
setGlobalDispatcher(new EnvHttpProxyAgent({ noProxy: hostsWithoutProxy() }))
