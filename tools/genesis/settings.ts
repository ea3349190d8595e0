/**
 * All keys in the genesis blocks of "dev" networks are made from this secret: those of genesis accounts from the secret
 * itself, those of delegates and generators with a space and a number after it. Anybody can read it, so the coins of
 * these networks are worthless.
 */
export const DEVELOPMENT_SECRET = 'ravelin development network';
