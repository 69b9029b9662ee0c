/**
 * Who may work with which of an agency's creators, as the service tells the shell, which keeps the creators' Fansly
 * sessions on this machine. What isn't in it is unknown, and unknown never means that somebody has left.
 */
import { z } from 'zod';

const person = z.object({
  /** The same for somebody at all times, and no name. */
  id: z.string().min(1),
  role: z.enum(['owner', 'member']),
  /** Here and now. */
  isSignedIn: z.boolean(),
  /** False for somebody whom an owner has removed. They may still be signed in. */
  isInTeam: z.boolean(),
  creatorIds: z.array(z.number()),
});

export const sessionAccess = z.object({
  agencies: z.array(
    z.object({ namespace: z.string().min(1), creatorIds: z.array(z.number()), people: z.array(person) }),
  ),
  /** The namespaces of agencies that were deleted in this run. */
  deleted: z.array(z.string().min(1)),
});

export type SessionAccess = z.infer<typeof sessionAccess>;
export type AgencyAccess = SessionAccess['agencies'][number];
