import { type CloudStandIn, startCloudStandIn } from '../../testing/cloud/stand-in.ts';
import { type Caller, type TestService, caller, startTestService } from './test-service.ts';

export interface SignedIn extends Caller {
  token: string;
  agencyId: number;
}

export type CloudService = TestService & {
  cloud: CloudStandIn;
  /** Signs in through the service; the account has to be in the cloud. */
  signIn(email: string, password?: string): Promise<SignedIn>;
};

export const cloudOnly = { DOVRA_CLOUD_ONLY: '1' };

/** The real service with the cloud's stand-in behind it. */
export async function startCloudService(env: NodeJS.ProcessEnv = cloudOnly): Promise<CloudService> {
  const cloud = await startCloudStandIn();
  const service = await startTestService({ env: { ...cloud.env, ...env }, http: fetch });
  return {
    ...service,
    cloud,
    async signIn(email, password = 'correct horse battery') {
      const answer = await service.stranger.post('/api/auth/login', { email, password });
      if (answer.status !== 200) throw new Error(`Sign-in answered ${answer.status}: ${answer.body.error}`);
      const token = sessionCookie(answer.headers);
      return {
        ...caller(service.baseUrl, { cookie: `crm_session=${token}` }),
        token,
        agencyId: answer.body.agency.id,
      };
    },
    async stop() {
      await service.stop();
      await cloud.stop();
    },
  };
}

export const sessionCookie = (headers: Headers): string =>
  /^crm_session=([^;]*)/.exec(headers.get('set-cookie') ?? '')?.[1] ?? '';
