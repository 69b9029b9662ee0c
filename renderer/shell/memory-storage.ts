export interface MemoryStorage {
  getItem(key: string): string | null;
  setItem(key: string, value: unknown): void;
  removeItem(key: string): void;
}

const prefix = 'dovra:';

/**
 * The window's own key-value store. It lives in the window's name, which outlasts page loads, ends with the
 * window and, unlike the browser's storages, is never written to disk.
 */
export function createMemoryStorage(window: { name: string }): MemoryStorage {
  const entries = parse(window.name);
  const save = () => (window.name = prefix + JSON.stringify(Object.fromEntries(entries)));
  return {
    getItem: (key) => entries.get(key) ?? null,
    setItem(key, value) {
      entries.set(key, String(value));
      save();
    },
    removeItem(key) {
      if (entries.delete(key)) save();
    },
  };
}

function parse(name: string): Map<string, string> {
  if (!name.startsWith(prefix)) return new Map();
  try {
    const stored = Object.entries(JSON.parse(name.slice(prefix.length)) as object);
    return new Map(stored.filter((entry): entry is [string, string] => typeof entry[1] === 'string'));
  } catch {
    return new Map();
  }
}
