/** What is used of each service. A slot is empty until the start has built its service: read it at the moment of use. */
export type Slots<Services> = { readonly [Name in keyof Services]: Services[Name] | undefined };
