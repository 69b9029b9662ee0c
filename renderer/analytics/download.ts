/** Hands a text over as a file, the way the platform does. */
export function downloadCsv(text: string, name: string): void {
  const link = document.createElement('a');
  link.href = URL.createObjectURL(new Blob([text], { type: 'text/csv;charset=utf-8' }));
  link.download = name;
  link.click();
  setTimeout(() => URL.revokeObjectURL(link.href), 100);
}

/**
 * Where amounts are written with a comma, spreadsheets part the columns of a file at semicolons: they would put a line
 * with commas into one column, and take "5.12" for a date.
 */
export function csvMarks(locale: string) {
  const hasComma = (1.5).toLocaleString(locale).includes(',');
  return {
    separator: hasComma ? ';' : ',',
    amount: (cents: number) => (cents / 100).toFixed(2).replace('.', hasComma ? ',' : '.'),
  };
}
