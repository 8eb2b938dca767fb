export interface Organization {
  customerId: number;
  name: string;
  /** Its own identity provider, whose sign-in runs in the system's browser. */
  provider: string;
}

/** Every id differs from every other, so that a mix-up of two ids never goes unseen. */
export interface Person {
  key: string;
  name: string;
  email: string;
  role: string;
  userId: number;
  userIdentityId: number;
  accountId: number;
  organization: Organization;
}

const northwind: Organization = { customerId: 31, name: 'Northwind Studio', provider: 'northwind' };
const harbor: Organization = { customerId: 47, name: 'Harbor Research', provider: 'harbor' };

export const PEOPLE: readonly Person[] = [
  {
    key: 'mara',
    name: 'Mara Lindqvist',
    email: 'mara@northwind.example',
    role: 'Designer',
    userId: 1101,
    userIdentityId: 2101,
    accountId: 3101,
    organization: northwind,
  },
  {
    key: 'tomas',
    name: 'Tomás Okafor',
    email: 'tomas@northwind.example',
    role: 'Engineer',
    userId: 1102,
    userIdentityId: 2102,
    accountId: 3102,
    organization: northwind,
  },
  {
    key: 'ines',
    name: 'Inês Halloran',
    email: 'ines@harbor.example',
    role: 'Analyst',
    userId: 1203,
    userIdentityId: 2203,
    accountId: 3203,
    organization: harbor,
  },
];

/** Invitations that a person takes up in the system's browser. */
export const INVITATIONS: Readonly<Record<string, string>> = { 'harbor-welcome': 'ines' };

export function personNamed(key: string | null | undefined): Person | null {
  return PEOPLE.find(person => person.key === key) ?? null;
}
