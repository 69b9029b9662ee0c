import type { Request } from 'express';
import { type JsonObject, recordOf, toText } from '../base/values.ts';

/** How the account routes read their forms. */

export type Body = JsonObject;

export const readBody = (request: Request): Body => recordOf(request.body);

/** Addresses are stored and compared trimmed and in lower case. */
export const readEmail = (body: Body): string => toText(body.email).trim().toLowerCase();

/** The app window speaks Swedish or English. */
export const readLanguage = (value: unknown): 'sv' | 'en' =>
  toText(value).toLowerCase() === 'sv' ? 'sv' : 'en';
