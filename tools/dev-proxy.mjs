/**
 * Passes requests under /operator to the local port in OPERATOR_PORT.
 */
export default { '/operator': { target: `http://localhost:${process.env.OPERATOR_PORT}` } };
