import { BlockList } from 'node:net'
import type { NetworkOptions } from '../types.ts'
import { Client, type ClientParts } from './client.ts'
import { CookieStore } from './cookies.ts'
import { Hooks } from './hooks.ts'

/**
 * The public HTTP client never connects to these IP addresses. They belong to local networks, or IANA has reserved them
 * for special purposes. This machine's own addresses are not in the list, since `publicPorts` can allow them.
 */
const LOCAL_IPV4 = [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.0.0.0', 24],
  ['192.0.2.0', 24],
  ['192.88.99.0', 24],
  ['192.168.0.0', 16],
  ['198.18.0.0', 15],
  ['198.51.100.0', 24],
  ['203.0.113.0', 24],
  ['224.0.0.0', 3],
] as const
const LOCAL_IPV6 = [
  ['::', 128],
  ['64:ff9b:1::', 48],
  ['100::', 64],
  ['2001::', 23],
  ['2001:db8::', 32],
  ['2002::', 16],
  ['3fff::', 20],
  ['5f00::', 16],
  ['fc00::', 7],
  ['fe80::', 9],
  ['ff00::', 8],
] as const

/**
 * Creates the HTTP client for addresses that others have chosen, such as links. It can't reach local networks, not even
 * by a redirect, and neither sends nor stores cookies.
 */
export function createPublicClient(network: NetworkOptions, trust: ClientParts['trust']): Client {
  const log = () => {}
  const parts = { network, trust, hooks: new Hooks(log), cookies: new CookieStore({ hosts: [], log }) }
  const { publicPorts = [] } = network
  const local = localAddresses()
  const others = localAddresses(true)
  const refused = (port: number) => (publicPorts === 'all' || publicPorts.includes(port) ? others : local)
  return new Client(parts, { connections: 'shared', refused })
}

/**
 * The addresses of this machine and of local networks. An IPv4 address that is written as IPv6 ("::ffff:10.0.0.1") is
 * treated as the IPv4 address.
 */
export function localAddresses(loopbackIsPublic = false): BlockList {
  const list = new BlockList()
  const block = (address: string, prefix: number) => {
    list.addSubnet(address, prefix, 'ipv4')
    // In networks without IPv4, this IPv6 address leads to the same machine as the IPv4 address. So both are blocked.
    list.addSubnet(`64:ff9b::${address}`, 96 + prefix, 'ipv6')
  }
  for (const [address, prefix] of LOCAL_IPV4) block(address, prefix)
  for (const [address, prefix] of LOCAL_IPV6) list.addSubnet(address, prefix, 'ipv6')
  if (loopbackIsPublic) return list
  block('127.0.0.0', 8)
  list.addAddress('::1', 'ipv6')
  return list
}
