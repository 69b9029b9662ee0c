import type { EmailDelivery, TeamItem } from '../../../shared/accounts.ts';
import type { CreatorWithStats } from '../../../shared/creators.ts';
import { createResource, type Resource, type ResourceCache } from '../data/resource.ts';
import { act, textOr, type RequestOptions, type Service } from '../data/service.ts';

export interface InviteForm {
  displayName: string;
  role: 'manager';
  email: string;
  creatorIds: number[];
}

export interface InviteAnswer {
  emailDelivery?: EmailDelivery | 'already_pending';
  duplicate?: boolean;
  employees?: TeamItem[];
}

/** The lists that several screens share, and the actions that change them. Each action fails with a sentence for the user. */
export interface Workspace {
  creators: Resource<CreatorWithStats[]>;
  employees: Resource<TeamItem[]>;
  loadCreators(): Promise<void>;
  loadEmployees(): Promise<void>;
  clear(): void;
  reloadCreators(): Promise<CreatorWithStats[]>;
  updateCreator(id: number, patch: Record<string, unknown>): Promise<unknown>;
  refreshEmployees(): Promise<TeamItem[]>;
  inviteEmployee(form: InviteForm): Promise<InviteAnswer>;
  resendInvite(id: number): Promise<InviteAnswer>;
  removeAccess(row: Pick<TeamItem, 'kind' | 'id'>): Promise<unknown>;
}

/**
 * The service lists who changed last first, so each sync would move the names under somebody's hand, and each start
 * would show them in another order. Here they stand as they were added.
 */
const asAdded = (creators: CreatorWithStats[]) => creators.toSorted((one, other) => one.id - other.id);

export function createWorkspace(service: Service, cache: ResourceCache): Workspace {
  const creators = createResource<CreatorWithStats[]>(service, cache, [], '/api/creators', asAdded);
  const employees = createResource<TeamItem[]>(service, cache, [], '/api/employees');

  async function reloadCreators() {
    const response = await service.send('/api/creators');
    const body: unknown = await response.json().catch(() => null);
    if (!response.ok) {
      const error = (body as { error?: unknown } | null)?.error;
      throw new Error(textOr(error, `Creator refresh failed (${response.status})`));
    }
    if (!Array.isArray(body)) throw new Error('Creator refresh returned an invalid response');
    creators.set(body as CreatorWithStats[]);
    return body as CreatorWithStats[];
  }

  async function refreshEmployees() {
    const response = await service.send('/api/employees');
    const body: unknown = await response.json().catch(() => null);
    if (!response.ok || !Array.isArray(body)) {
      throw new Error(`Employee refresh returned invalid data (${response.status})`);
    }
    employees.set(body as TeamItem[]);
    return body as TeamItem[];
  }

  /** The answer to a team action carries the new list; one without it is followed by a reload. */
  async function changeTeam(path: string, options: RequestOptions, fallback: string): Promise<InviteAnswer> {
    const answer = await act<InviteAnswer>(service, path, options, fallback);
    if (answer.employees) employees.set(answer.employees);
    else await refreshEmployees();
    return answer;
  }

  return {
    creators,
    employees,
    loadCreators: () => creators.load('/api/creators'),
    loadEmployees: () => employees.load('/api/employees'),
    clear() {
      creators.forget();
      employees.forget();
    },
    reloadCreators,
    async updateCreator(id, patch) {
      const options: RequestOptions = { method: 'PATCH', body: patch };
      const answer = await act(service, `/api/creators/${id}`, options, 'Could not update creator');
      await reloadCreators();
      return answer;
    },
    refreshEmployees,
    inviteEmployee: (form) =>
      changeTeam('/api/employees/invite', { method: 'POST', body: form }, 'Could not invite employee'),
    resendInvite: (id) =>
      changeTeam(`/api/employees/invitations/${id}/resend`, { method: 'POST' }, 'Could not resend invite'),
    removeAccess: ({ kind, id }) =>
      changeTeam(
        kind === 'invitation' ? `/api/employees/invitations/${id}` : `/api/employees/${id}`,
        { method: 'DELETE' },
        'Could not remove employee',
      ),
  };
}
