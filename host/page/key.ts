/** Where a tab keeps the key: storage knows ports, as cookies do not. After another start all tabs find the new one. */
const KEY = "host-key";

/** Takes the key out of the address, and answers its halves: what the tab shows, and what only the program can answer. */
export function keepKey(key = ""): () => string[] {
  if (key) {
    const address = new URL(location.href);
    address.searchParams.delete("key");
    try {
      localStorage.setItem(KEY, key);
    } catch {
      // It is full or barred. Then the page can be loaded again by its address alone.
      address.searchParams.set("key", key);
    }
    history.replaceState(null, "", address);
  }
  return () => {
    try {
      return (localStorage.getItem(KEY) ?? key).split(".");
    } catch {
      return key.split(".");
    }
  };
}
