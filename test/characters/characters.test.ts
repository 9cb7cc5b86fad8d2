import "./library.part.ts";
import "./window.part.ts";
import "./authoring.part.ts";
import "./roles.part.ts";
import "../equipment/tool-broker.part.ts";
