import type { CQOR } from './qor';

/**
 * The address at which the host finds a file that the servers name. A remote worker reaches the web services at their public
 * address. What isn't on a server stays as it is, and everything does until the servers are known.
 */
export function absoluteAddress({ connectManager, traits }: CQOR, address: string): string {
  if (!address || !connectManager || traits.keepsAddresses) return address;
  if (address.startsWith('http')) {
    const [inside, outside] = [connectManager.getZukUrl('private'), connectManager.getZukUrl('public')];
    return inside && outside && connectManager.isRemoteWorker() ? address.replace(inside, () => outside) : address;
  }
  const isLocal = address.includes('file:') || address.includes('content:');
  return isLocal ? address : (connectManager.getQadUrl() ?? '') + address;
}
