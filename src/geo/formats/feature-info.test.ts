/*
 * Checks the two translators that turn a map service's feature information into features without a
 * place, one for parsed answers and one for XML text. Most of the XML cases wrap their attribute
 * markup in a single feature member, so that each states only what differs. Together they hold
 * apart three outcomes: features, an empty list, and an error that names its reason.
 */
import { describe, expect, test } from 'vitest';
import { EmptyGeometry } from '../geometry';
import {
  PelloraWmsGetFeatureInfoXmlToInternalTranslator,
  QaptFeatureInfoResponseToInternalTranslator,
} from './feature-info';

test('features of all items of a Qapt answer follow each other', () => {
  const height = (value: number) => ({ Attributes: [{ Name: 'height', Value: value }] });
  // An item without `Features` adds nothing, but a feature without `Attributes` still counts as
  // one with no properties. Two filled items therefore give three features.
  const answer = [{ Features: [height(1), {}] }, {}, { Features: [height(12)] }];
  const features = QaptFeatureInfoResponseToInternalTranslator(answer);
  expect(features.map((feature) => feature.getProperties())).toEqual([{ height: 1 }, {}, { height: 12 }]);
  expect(features[0]!.getGeometry()).toBe(EmptyGeometry);
  // A record of items is read by its values, and the key `first` leaves no trace in the result.
  expect(QaptFeatureInfoResponseToInternalTranslator({ first: answer[2]! })).toHaveLength(1);
});

describe('a Pellora answer', () => {
  const read = PelloraWmsGetFeatureInfoXmlToInternalTranslator;
  const answer = (attributes: string): string =>
    `<r xmlns:g="urn:g" xmlns:xlink="http://www.w3.org/1999/xlink"><g:featureMember><f>${attributes}</f></g:featureMember></r>`;

  test('gives each member its attributes', () => {
    // An empty element gives an empty text, not null. For `c` the comment is skipped, while the
    // blank after it and the CDATA text are joined to ' 7 < 8'.
    const [feature] = read(
      answer(
        '<Attribute Name="a">x &lt; y</Attribute><Attribute Name="b"/><Attribute Name="c"><!-- m --> <![CDATA[7 < 8]]></Attribute>',
      ),
    );
    expect(feature!.getProperties()).toEqual({ a: 'x < y', b: '', c: ' 7 < 8' });
  });

  test.each([
    '',
    '<r/>',
    '<w:FeatureCollection xmlns:w="urn:w"><boundedBy><null/></boundedBy></w:FeatureCollection>',
    '<GetFeatureInfoResponse><Layer name="places"/></GetFeatureInfoResponse>',
  ])('says "nothing here" by %j', (text) => {
    expect(read(text)).toEqual([]);
  });

  test.each([
    ['<FeatureInfoResponse><FIELDS name="Łódź"/></FeatureInfoResponse>', 'form of FeatureInfoResponse'],
    [
      '<FeatureCollection><featureMember><town><name>Łódź</name></town></featureMember></FeatureCollection>',
      'form of FeatureCollection',
    ],
    ['<p>Sign in to use the guest network.', 'not valid XML'],
  ])('is not what %s is taken for', (text, reason) => {
    expect(() => read(text)).toThrow(reason);
  });

  const anchor = (text: string): string => `<a href="${text}" target="_blank">${text}</a>`;
  // Relative addresses count as harmless because they resolve against an https base. The line feed
  // inside `java script` is dropped when the address is parsed, so its scheme is still seen and no
  // anchor is made.
  test.each([
    ['https://example.org/?a=1&amp;b="2"', anchor('https://example.org/?a=1&amp;b=&quot;2&quot;')],
    ['plans/7.pdf', anchor('plans/7.pdf')],
    ['tel:+48123', anchor('tel:+48123')],
    ['javascript:alert(1)', 'javascript:alert(1)'],
    [' java&#10;script:alert(1)', ' java\nscript:alert(1)'],
    ['data:text/html,&lt;script&gt;', 'data:text/html,&lt;script&gt;'],
  ])('links %s only when it is harmless', (text, value) => {
    const [feature] = read(answer(`<Attribute Name="link" xlink:href="x">${text}</Attribute>`));
    expect(feature!.getProperties().link).toBe(value);
  });

  test('fails with the reason of an exception report', () => {
    const report =
      '<ServiceExceptionReport><ServiceException>No such layer</ServiceException></ServiceExceptionReport>';
    expect(() => read(report)).toThrow('No such layer');
  });
});
