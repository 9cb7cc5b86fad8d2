/*
 * What the agent's scripts get for `better-sqlite3`. The library rounds a whole number that is too long for JavaScript, such
 * as an order number of 18 digits, without a word. Here it comes as a text.
 */
const Database = require("better-sqlite3");

const { prepare, defaultSafeIntegers } = Database.prototype;
/** Their scripts have said how they want their whole numbers. */
const withOwnWay = new WeakSet();

Database.prototype.defaultSafeIntegers = function (...args) {
  withOwnWay.add(this);
  return defaultSafeIntegers.apply(this, args);
};

Database.prototype.prepare = function (...args) {
  const statement = prepare.apply(this, args);
  return statement.reader && !withOwnWay.has(this) ? withAllDigits(statement) : statement;
};

function withAllDigits(statement) {
  const { get, all, iterate, safeIntegers } = statement;
  safeIntegers.call(statement, true);
  return Object.assign(statement, {
    get: (...args) => legible(get.apply(statement, args)),
    all: (...args) => legible(all.apply(statement, args)),
    *iterate(...args) {
      for (const row of iterate.apply(statement, args)) yield legible(row);
    },
    safeIntegers: (...args) => safeIntegers.apply(Object.assign(statement, { get, all, iterate }), args),
  });
}

/** Rows are changed in place: there may be a million. */
function legible(value) {
  if (typeof value === "bigint") {
    const number = Number(value);
    return Number.isSafeInteger(number) ? number : String(value);
  }
  if (value && typeof value === "object" && !Buffer.isBuffer(value))
    for (const name of Object.keys(value)) value[name] = legible(value[name]);
  return value;
}

module.exports = Database;
