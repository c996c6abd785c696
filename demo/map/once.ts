/** Makes the value, or the one for each key, when it is first asked for, and keeps it. */
export function once<Value, Key = void>(create: (key: Key) => Value): (key: Key) => Value {
  const made = new Map<Key, Value>();
  return (key) => {
    if (!made.has(key)) made.set(key, create(key));
    return made.get(key)!;
  };
}
