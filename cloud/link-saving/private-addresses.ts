import { BlockList } from 'node:net'

/** Addresses that the official registries reserve for special purposes. No public web server has one of them. */
export const PRIVATE_ADDRESSES = new BlockList()

const IPV4 = `0.0.0.0/8 10.0.0.0/8 100.64.0.0/10 127.0.0.0/8 169.254.0.0/16 172.16.0.0/12 192.0.0.0/24 192.0.2.0/24
  192.88.99.0/24 192.168.0.0/16 198.18.0.0/15 198.51.100.0/24 203.0.113.0/24 224.0.0.0/3`
const IPV6 = `::/127 64:ff9b:1::/48 100::/64 2001::/23 2001:db8::/32 2002::/16 3fff::/20 5f00::/16 fc00::/7 fe80::/9
  ff00::/8`

for (const range of IPV4.split(/\s+/)) {
  const [address = '', prefix] = range.split('/')
  PRIVATE_ADDRESSES.addSubnet(address, Number(prefix), 'ipv4')
  // The form in which networks without IPv4 write an IPv4 address.
  PRIVATE_ADDRESSES.addSubnet(`64:ff9b::${address}`, 96 + Number(prefix), 'ipv6')
}
for (const range of IPV6.split(/\s+/)) {
  const [address = '', prefix] = range.split('/')
  PRIVATE_ADDRESSES.addSubnet(address, Number(prefix), 'ipv6')
}
