/** One text in every language of the window. A row that lacks one does not compile. */
export type Row = readonly [english: string, swedish: string];

/** Keeps the keys of a table as its type and checks each row. */
export const texts = <Key extends string>(rows: Readonly<Record<Key, Row>>) => rows;
