export { type BUSY, changeHistory, withdrawConversation } from "./reservation.ts";
export { type RewindResult, rewindConversation } from "./rewind.ts";
