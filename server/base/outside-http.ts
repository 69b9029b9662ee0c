const reserved = /\.invalid$/;

/** The built-in addresses of the outside services stand for "not set": their names can't exist. */
export const isReservedAddress = (address: string): boolean => reserved.test(new URL(address).hostname);

/**
 * Refuses reserved names at once. Without a network, asking for them would keep a local sign-in waiting for as long
 * as the name servers take to give up.
 */
export const refuseReservedNames =
  (http: typeof fetch): typeof fetch =>
  async (target, init) => {
    const address = target instanceof Request ? target.url : String(target);
    if (isReservedAddress(address)) throw new TypeError(`No address is set for ${new URL(address).hostname}`);
    return http(target, init);
  };
