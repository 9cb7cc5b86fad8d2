import "./truth.part.ts";
import "./composer.part.ts";
import "./conversations.part.ts";
import "../service/support.part.ts";
