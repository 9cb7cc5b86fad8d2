export {
  claimSharedFolder,
  readSessionFile,
  sessionStorePath,
  writeSessionFileSecure,
} from "./session-file.ts";
