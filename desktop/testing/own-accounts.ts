/** Every session is signed in to its creator's own account. */
export const ownAccounts = { isOthers: () => false, whenOwn: (_session: string, work: () => void) => work() };
