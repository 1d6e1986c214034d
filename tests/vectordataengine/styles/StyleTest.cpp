/*
 * Checks how the nested Lua table of a section becomes a list of leaf styles and what their
 * accessors return. leaf loads a table as a new sheet and takes the first style from it. The tests
 * cover inheritance, defaults, derived values such as vectors and texture keys, and equality
 * between separate loads. The last two tests separate a malformed filter, which leaves the style
 * in use, from an unreadable section, which gives a null list.
 */
#include <cmath>

#include "StyleSheetFixture.h"
#include "fixtures/LoggedMessages.h"

namespace {

class StyleTest : public StyleSheetFixture {
protected:
    // The table must be readable, since section returns null for one that is not and the result is
    // used at once.
    Style* leaf(const std::string& table) { return section(table)->objectAtIndex(0); }
};

}  // namespace

TEST_F(StyleTest, LeavesComeDepthFirstAndInherit) {
    // Tables without sub-tables become the styles. The first empty table yields a leaf with the
    // inherited order 1 and width 9, and order 4 gets its width 4 from the table around it. The
    // string ends the list, so the empty table after it yields nothing.
    StyleList* styles =
        section("{order=1, width=9, {order=2}, {}, {{order=3}, {width=4, {order=4}}}, {order=5}, 'end', {}}");
    std::vector<std::pair<int64_t, float>> leaves;
    for (Style* style : *styles) leaves.emplace_back(style->order(), style->width());
    EXPECT_EQ(leaves, (decltype(leaves){{2, 9}, {1, 9}, {3, 9}, {4, 4}, {5, 9}}));
    // Its own order and the inherited width are the two keys, so the parent's sub-tables are not
    // copied into a leaf.
    EXPECT_EQ(styles->objectAtIndex(0)->dictionary()->count(), 2u);
    EXPECT_EQ(section("{order=1}")->count(), 1u);
}

TEST_F(StyleTest, SubStylesMergeWithTheParentsAndInheritFromTheLeaf) {
    // The label is merged key by key: size 10 comes from the parent and colour 3 from the leaf.
    // What it lacks itself, such as order and font, it takes from the enclosing style.
    Style* style = leaf(
        "{color=1, order=7, file='a.png', label={size=10, color=2}, right={width=8},"
        " {label={color=3}, right={file=null}, borders=false, font='b.ttf'}}");
    EXPECT_EQ(style->packedColor(), 1u);
    EXPECT_EQ(style->label()->packedColor(), 3u);
    EXPECT_EQ(style->label()->size(), 10);
    EXPECT_EQ(style->label()->order(), 7);
    EXPECT_EQ(style->label()->font()->view(), "b.ttf");
    // An inherited sub-style is the same object, not an equal copy.
    EXPECT_EQ(style->label()->right(), style->right());
    EXPECT_EQ(style->right()->width(), 8);
    // The null stops 'a.png' from being inherited, while the width 8 of the parent's table
    // survives the merge.
    EXPECT_EQ(style->right()->textureKey(), nullptr);
    EXPECT_EQ(style->borders(), nullptr);
}

TEST_F(StyleTest, MissingAndNullKeysHaveTheirDefaults) {
    // A null in the leaf hides the parent's value and brings back the default, instead of letting
    // true and 3 through.
    Style* style = leaf("{oriented=true, width=3, {oriented=null, width=null}}");
    EXPECT_FALSE(style->isOriented());
    // NaN marks a width that was not given, so it cannot be tested with ==.
    EXPECT_TRUE(std::isnan(style->width()));
    EXPECT_EQ(style->color(), (ColorRGBA{0, 0, 0, 1}));
    EXPECT_EQ(style->outline(), (ColorRGBA{1, 1, 1, 1}));
    EXPECT_EQ(style->size(), 18);
    EXPECT_EQ(style->font()->view(), "OpenSans-Bold.ttf");
    EXPECT_EQ(style->filterFields(), nullptr);
}

TEST_F(StyleTest, PlacementBecomesVectors) {
    const struct {
        const char* letters;
        BaseVectorT<VETextAlignment> sides;
    } cases[] = {{"TL", {-1, 1}}, {"BR", {1, -1}}, {"", {0, 0}}, {"LRTB", {-1, -1}}};
    for (const auto& c : cases)
        EXPECT_EQ(leaf(std::string("{align='") + c.letters + "'}")->align(), c.sides) << c.letters;
    EXPECT_EQ(leaf("{offset={10, -2.5}}")->offset(), (BaseVectorT<float>{10, -2.5f}));
    // A missing second number leaves y as NaN rather than 0.
    EXPECT_TRUE(std::isnan(leaf("{offset={10}}")->offset().y));
}

TEST_F(StyleTest, OnlyTemplatesHaveColoursInTheirTextureKey) {
    // The key has the colour and then the outline, as eight hexadecimal digits each. The outline
    // is not given here, so the default white appears in it.
    EXPECT_EQ(leaf("{file='a@D2x.png', color=0}")->textureKey()->view(), "a@D2x.png|00000000,00ffffff");
    EXPECT_EQ(leaf("{file='a@D2x.png', color=0xA0112233, outline=1}")->textureKey()->view(),
              "a@D2x.png|a0112233,00000001");
    // Without the D after the @ the file is no template, and its colour stays out of the key.
    EXPECT_EQ(leaf("{file='a@2x.png', color=5}")->textureKey()->view(), "a@2x.png");
    // The highest byte counts transparency, not opacity: 0xFF there gives alpha 0. A plain 0 is
    // therefore opaque black.
    EXPECT_EQ(leaf("{color=0xFFFF0000}")->color(), (ColorRGBA{1, 0, 0, 0}));
}

TEST_F(StyleTest, EachOfSeveralColoursGetsAStyle) {
    // Each colour gets a style that keeps the other attributes, here the label, but has no list of
    // its own, so the expansion ends after one step.
    Style* style = leaf("{multicolors={5, 6}, width=2, label={size=9}}");
    ASSERT_EQ(style->multicolors()->count(), 2u);
    Style* second = style->multicolors()->objectAtIndex(1);
    EXPECT_EQ(second->packedColor(), 6u);
    EXPECT_EQ(second->label()->size(), 9);
    EXPECT_EQ(second->multicolors(), nullptr);
    EXPECT_EQ(style->label()->multicolors(), style->multicolors());
    // An empty list counts as none.
    EXPECT_EQ(leaf("{multicolors={}}")->multicolors(), nullptr);
}

TEST_F(StyleTest, StylesAreEqualByContentAlsoAcrossLoads) {
    // No two entries may be equal, not even the number 1, the string '1' and true, or 1 and 1.5
    // deep inside a table. A new entry has to differ in content from the others, because the loop
    // below compares each pair.
    const std::vector<std::string> different = {"{}",
                                                "{color=1}",
                                                "{color='1'}",
                                                "{color=true}",
                                                "{offset={1, 2}}",
                                                "{offset={1, 3}}",
                                                "{align='T'}",
                                                "{align='B'}",
                                                "{filtmap={type='VOR'}}",
                                                "{filtmap={type='NDB'}}",
                                                "{filtmap={name='/a/'}}",
                                                "{filtfields='name'}",
                                                "{range={elevation={from=1}}}",
                                                "{range={elevation={to=1}}}",
                                                "{label={size=1}}",
                                                "{label={size=2}}",
                                                "{multicolors={1, 2}}",
                                                "{multicolors={2, 1}}",
                                                "{misc={a={1}}}",
                                                "{misc={a={1.5}}}"};
    std::vector<Style*> first;
    for (const std::string& table : different) first.push_back(leaf(table));
    for (std::size_t i = 0; i < different.size(); ++i) {
        // A second load gives a new engine and new objects, so equality here cannot come from
        // identity. Hashes are compared just for equal content, since different styles may share
        // one.
        Style* again = leaf(different[i]);
        EXPECT_EQ(again->hash(), first[i]->hash()) << different[i];
        for (std::size_t j = 0; j < different.size(); ++j)
            EXPECT_EQ(again->isEqual(first[j]), i == j) << different[i] << different[j];
    }

    Style* copy = first[1]->mutableCopy();
    // Emptying the copy's dictionary must not reach the original, which keeps its one key. The
    // copy stays equal to it, so equality does not depend on what the dictionary holds at that
    // moment.
    copy->dictionary()->removeAllObjects();
    EXPECT_TRUE(copy->isEqual(first[1]));
    EXPECT_EQ(first[1]->dictionary()->count(), 1u);
}

TEST_F(StyleTest, AMalformedFilterIsLoggedAndItsStyleStillUsed) {
    const struct {
        const char* table;
        const char* message;
    } cases[] = {
        {"{filtmap={[2]=1}}", "'filtmap' table key: expected string, got BaseNumber"},
        {"{filtmap={type={a=1}}}", "'filtmap' table key 'type': expected array or string, got BaseDictionary"},
        {"{range={[2]={}}}", "'range' table key: expected string, got BaseNumber"},
        {"{range={weight=3}}", "'range' table key 'weight': expected dictionary, got BaseNumber"},
    };
    for (const auto& c : cases) {
        LoggedMessages log;
        section(c.table);
        EXPECT_EQ(log.count(c.message), 1) << c.table;
        // The malformed entry has no effect on matching, so even a feature without fields is
        // taken.
        EXPECT_EQ(stylesOf("Aero.Waypoint"_S, Dict()).size(), 1u) << c.table;
    }
}

TEST_F(StyleTest, ASectionThatCannotBeReadIsLoggedAndHasNoStyles) {
    const struct {
        const char* table;
        BaseString* name;
        const char* message;
    } cases[] = {
        {"5", "Camera"_S, "Unsupported Lua type for style object (number)"},
        {"error('typo')", "Camera"_S, "typo"},
        {"(function() local t = {}; t[1] = t; return t end)()", "Camera"_S, "nested too deeply"},
        {"{filtmap={type='a'}}", "Camera"_S, "Unknown message name"},
        {"{filtmap={name='/(/'}}", "Aero.Waypoint"_S, "Can't read the styles of Aero.Waypoint"},
    };
    for (const auto& c : cases) {
        LoggedMessages log(LogLevel::Error);
        // The log has to exist before this call, because the section is read, and its error
        // logged, inside it.
        EXPECT_EQ(section(c.table, c.name), nullptr) << c.table;
        EXPECT_EQ(log.count(c.message), 1) << c.table;
    }
}
