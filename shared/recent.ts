/** Remembers the values that were used last, and no more than `most` of them: for work that goes on all day. */
export function createRecent<Key, Value>(most: number) {
  const values = new Map<Key, Value>();
  const set = (key: Key, value: Value) => {
    values.delete(key);
    values.set(key, value);
    if (values.size > most) values.delete(values.keys().next().value!);
  };
  return {
    set,
    delete: (key: Key) => void values.delete(key),
    get(key: Key): Value | undefined {
      const value = values.get(key);
      if (value !== undefined) set(key, value);
      return value;
    },
  };
}
