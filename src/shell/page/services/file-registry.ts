/** The main process looks here, through the browser's protocol, for the files whose paths it is asked for. */
const PAGE_FILES = Symbol.for("shell.files");

export interface FileRegistry {
  register(file: File): string;
  release(id: string): void;
}

export function createFileRegistry(): FileRegistry {
  const files = new Map<string, File>();
  Object.defineProperty(globalThis, PAGE_FILES, { value: files, configurable: true });
  return {
    register(file) {
      const id = crypto.randomUUID();
      files.set(id, file);
      return id;
    },
    release: (id) => {
      files.delete(id);
    },
  };
}
