/** Fields of a request that are read as they are meant, whatever they are: the window sends what a form held. */
import { z } from 'zod';

const given = z.unknown().optional();

export const text = given.transform((value) =>
  typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '',
);
export const flag = given.transform(Boolean);
export const number = given.transform((value) => Number(value) || 0);

/** A whole number within limits, `standard` when there is none. */
export const within = (least: number, most: number, standard: number) =>
  number.transform((value) => Math.min(Math.max(Math.trunc(value || standard), least), most));
