/** The publishing service names each kind of record in a request by its contract, a colon and this. */
export const qaptDataContractNamespace = 'urn:qapt:data-contracts';
