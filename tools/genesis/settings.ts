/**
 * The secret from which every key of the "dev" networks comes: their genesis account's by itself, their delegates' and
 * generators' with a number behind it. These networks run on a developer's machine, and their coins are worth nothing.
 */
export const DEVELOPMENT_SECRET = 'ravelin development network';
